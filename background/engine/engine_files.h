#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"

// Files in the state folder that window and engine share: settings.json (written through engine/config alone)
// and keys.json, the keys that people gave for their model providers.
namespace zelk::background {

// As they are now; an empty document when there is none, or when it can't be read.
json::Document read_engine_settings();
json::Document read_provider_keys();

// The error's text is a sentence for people. A file that is there and can't be read is never written over.
Result<void> store_provider_key(std::string_view provider, std::string_view key);
Result<void> remove_provider_key(std::string_view provider);

// The MCP servers that a person has for every folder, by name, but for those that are switched off.
std::vector<std::string> mcp_server_names();

// At how many percent of the context the conversation is summed up.
int auto_compact_percent(const json::Document& settings);

}  // namespace zelk::background
