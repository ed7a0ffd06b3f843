#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/hash.h"
#include "base/crypto/secret.h"
#include "engine/extensions/mcp/config/config_files.h"

// From what people configured to what will run.
namespace zelk::extensions::mcp {

// Why a configured server isn't started.
enum class Held : uint8_t {
    no,
    disabled,
    waiting_for_approval,
    rejected,
    not_supported,
    missing_variable,
    unusable_variable,
};

// All that a server is started with: plain values, also for another process. Two that are equal are one
// server.
struct Launch {
    std::string name, mod;
    // A child process:
    std::vector<std::string> command;
    std::string folder;  // empty: where we are
    std::map<std::string, std::string> environment;
    // or an address:
    std::string url;
    std::string project;  // whose .mcp.json names it: its login counts there alone
    std::vector<NameValue> headers;
    std::string client_id, client_metadata_url, resource;
    Secret client_secret;
    std::vector<std::string> scopes;
    std::optional<uint16_t> callback_port;
    bool localhost_callback{};  // the sign-in's way back names localhost instead of 127.0.0.1

    uint32_t start_ms = 30'000, idle_ms = 300'000,
             hard_ms = 600'000;  // a call: without a sign of life; in all

    bool remote() const { return !url.empty(); }
    bool operator==(const Launch&) const = default;
};

// Names the launch between processes: the same configuration has the same key.
Digest launch_key(const Launch& launch);

struct ServerEntry {  // one for each configured server, in their order
    std::string name, mod;
    Source source{};
    Transport transport{};
    Held held{};
    std::string variable;  // that is missing or unusable
    std::string target;    // for people: the address, or the command line
    // What goes with it, while nobody has said yes to it: "Authorization: Bearer ${KEY}".
    std::vector<std::string> sends;
    bool shared{}, always_loaded{};
    Launch launch;  // nothing in it while held
};

// "the server is disabled": for the model and for lists.
std::string words_for_held(const ServerEntry& server);

// "runs: …" or "connects to: …", with all that it is given: what somebody says yes to, whole and printable.
std::string what_it_does(const ServerEntry& server);

// Those of a project's file as it is written: no variable has its value yet, and each waits for approval.
std::vector<ServerEntry> servers_as_written(const std::string& project, const std::string& workspace);

std::vector<ServerEntry> resolve_servers(const std::vector<ServerConfig>& servers,
                                         const std::string& workspace,
                                         const Variables& variables = process_variable);

}  // namespace zelk::extensions::mcp
