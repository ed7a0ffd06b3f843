#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/json.h"

namespace zelk::tools {

// The way to one value of a document, as people write it: scripts.build, items[0].name, ["key.with.dots"].
using JsonStep = std::variant<std::string, uint64_t>;
std::optional<std::vector<JsonStep>> read_json_path(std::string_view text);
std::string show_json_path(const std::vector<JsonStep>& steps, size_t count);  // $.items[0]

// A value as people read it: two blanks of indentation, of a name that comes twice the last value. Documents
// may be as deep as they like, and much larger when shown: only the start is kept.
struct JsonStart {
    std::string text;  // at most `most` bytes, whole characters
    uint64_t size{};   // of all of it
};
JsonStart show_json(json::Value value, size_t most, bool has_doubled_names);

// The members, each name once, where it stands first and with the value that it has last.
std::vector<json::Member> distinct_members(json::Value object);

// A copy in which comments, and commas behind the last item, are blanks.
std::string without_json_comments(std::string_view text);

}  // namespace zelk::tools
