#pragma once
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/cli/command_table.h"
#include "engine/extensions/mcp/config/config_edit.h"

// `zelk mcp`: the words that it takes, and what they mean. A terminal session's /mcp runs it as a child of
// its own.
namespace zelk::cli::mcp {

struct Words {  // of one command
    enum class Verb { list, show, add, remove, login, logout, approve, reject, call } verb{};
    std::string name;  // a server's, or a tool's
    bool json{}, project{}, scope_given{}, all{};
    bool sign_in = true, open_browser = true;
    extensions::mcp::NewServer server;  // of add
    // Of call: what is asked for, and its text.
    enum class Call { tool, list, search, help } call{};
    std::optional<std::string> arguments;
};
struct Usage {  // asked for, or after a mistake
    std::string complaint;
    std::optional<Words::Verb> verb;
};
struct Gone {  // a word that the command no longer takes
    std::string text;
};
std::variant<Words, Usage, Gone> read_words(const std::vector<std::string>& words, bool in_session);

std::string usage_text(std::optional<Words::Verb> verb, bool in_session);

// Set for the child that a session's /mcp runs: its words name that command.
constexpr const char* kInSession = "ZELK_MCP_IN_SESSION";
// The SHA-256 of what the person was shown before saying yes to it there.
constexpr const char* kSeen = "ZELK_MCP_SEEN";

}  // namespace zelk::cli::mcp

namespace zelk::cli {

Result<int> run_mcp(const Invocation& invocation);

}  // namespace zelk::cli
