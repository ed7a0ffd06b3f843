#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

// Servers that stand in the user's file under a key that almost is a servers key are never read: these find
// it.
namespace zelk::extensions::mcp {

struct MisspelledKey {
    std::string text;  // at most 128 bytes of it
    bool cut{};        // it is longer
    bool has_mcp{};    // the file has an "mcp" too
};

// Looks at no more than 64 keys and 64 members of each: nothing as well when there are more.
std::optional<MisspelledKey> find_misspelled_servers_key(json::Value root);

// The first such key that holds this server, or any where the name is empty; however many there are.
std::optional<MisspelledKey> find_server_under_misspelled_key(json::Value root, std::string_view server = {});

// "the key "…" looks like a misspelling of …"
std::string describe(const MisspelledKey& key);

}  // namespace zelk::extensions::mcp
