#pragma once
#include <map>
#include <span>
#include <string>
#include <string_view>

#include "background/cli_bridge/agent_programs.h"
#include "base/sync/cancel.h"

namespace zelk::background {

// The agent programs of other vendors that people may have.
struct AgentCli {
    std::string_view name, program, login_command;
    std::string_view web_page;  // tells how to install it; empty: we know none
    std::string_view description;
    std::string_view status_words;  // what it is asked for to tell whether somebody is signed in
};
std::span<const AgentCli> agent_clis();

struct AgentCliStatus {
    bool signed_in = false;
    std::string text;  // what people read of it
};
// By program; only those that are installed. All are asked at once, which takes up to ten seconds.
std::map<std::string, AgentCliStatus, std::less<>> ask_agent_clis(AgentPrograms programs, const Cancel& stop);

}  // namespace zelk::background
