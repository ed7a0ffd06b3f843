#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json/json.h"

// An MCP server as people type it, or as a catalogue names it.
namespace zelk::app {

struct ServerDefinition {
    std::string url;                   // where it is; empty: it is started here…
    std::vector<std::string> command;  // …by this program with its arguments
    bool operator==(const ServerDefinition&) const = default;
};
struct NamedServer {
    std::string name;
    ServerDefinition definition;
};

// An address, a repository, a package or a command line. The error's text is a sentence.
Result<NamedServer> read_typed_server(std::string_view text);
// What a catalogue says of a server, in one of many forms.
std::optional<ServerDefinition> find_definition(json::Value manifest);
std::optional<std::string> remote_server_url(std::string_view text);  // trimmed, where it is one

std::string normalized_name(std::string_view text);  // "Google Drive" is "googledrive"
// The words of `zelk mcp` that add it for every folder.
std::vector<std::string> words_to_add(const std::string& name, const ServerDefinition& definition);

}  // namespace zelk::app
