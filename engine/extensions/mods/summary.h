#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/mods/candidate.h"

// What a mod brings, runs, reads and sends, as it is shown before anything of it runs.
namespace zelk::extensions::mods {

struct ConnectionSummary {
    std::string name, protocol, base_url;
    std::vector<std::string> command;  // that gives the token; a program of the mod without its folder
    struct Header {
        std::string variable, name;
        bool operator==(const Header&) const = default;
    };
    std::vector<Header> headers;
};
std::vector<ConnectionSummary> summaries(const std::vector<config::Connection>& connections);

struct ServerSummary {
    std::string name;
    std::string_view transport;
    std::vector<std::string> command;
    std::vector<std::string> environment;  // "NAME=value", for it
    std::string url;                       // none: a command
    std::vector<std::string> variables;    // that it's told
    struct Header {
        std::string name, variable;  // none: the manifest has the value
        std::string value = {};
    };
    std::vector<Header> headers;
};
std::vector<ServerSummary> summaries(const std::vector<mcp::ServerConfig>& servers);

std::string shown_source(std::string_view source);  // without a password

std::string describe(const ModParts& parts, const config::mods::SourceRecord& source);
std::string describe_parts(const ModParts& parts);  // only what it brings: nothing, or whole lines
// The skills and profiles that a new version adds, as describe_parts names them: they speak in each prompt.
std::string describe_new(const config::mods::Contents& before, config::mods::Contents after);

// What a person must say yes to before an update: one sentence for each reason.
std::vector<std::string_view> reasons_to_ask(const ModParts& before, const ModParts& after, bool same_files);

}  // namespace zelk::extensions::mods
