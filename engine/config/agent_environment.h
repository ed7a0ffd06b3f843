#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::config {

// For whom a program runs that the agent starts. What is empty is not known.
struct AgentIdentity {
    std::string session_id, agent_name;
    std::string call_socket, call_token;   // its right to call MCP tools
    std::optional<bool> light_background;  // of the user's terminal
};

// The environment of such a program: `base`, or ours, with AI_AGENT, ZELK_SESSION_ID, ZELK_AGENT,
// ZELK_PARENT_SESSION_ID and ZELK_BIN as they are for it. Who may call MCP tools finds this program on its
// PATH.
std::vector<std::string> agent_environment(const AgentIdentity& identity,
                                           std::optional<std::vector<std::string>> base = {});

// Whether an agent of Zelk's started this program, however far up: a command can take the variables away
// that say so, but not those of who started it.
bool runs_for_agent();

// Why such a command, "zelk hook trust", did nothing then. People may sit in a terminal that an agent opened.
std::string needs_person_text(std::string_view command);

}  // namespace zelk::config
