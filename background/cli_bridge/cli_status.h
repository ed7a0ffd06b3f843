#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "background/cli_bridge/agent_programs.h"
#include "base/sync/cancel.h"
#include "base/text/interface_language.h"

namespace zelk::background {

// The agent programs of other vendors that people may have.
struct AgentCli {
    std::string_view name, program, login_command;
    std::string_view web_page;  // tells how to install it; empty: we know none
    Phrase description;
    std::string_view status_words;  // what it is asked for to tell whether somebody is signed in
};
std::span<const AgentCli> agent_clis();

struct AgentCliStatus {
    bool signed_in = false;
    std::string account;  // its plan, or whose it is; empty: the program doesn't tell
    size_t models = 0;    // that it listed
};
// Tells, on threads of its own, which programs are installed, and then what each says of itself: that takes
// up to ten seconds. Returns when all have answered.
using TellAgentCli = std::function<void(std::string_view program, AgentCliStatus status)>;
void ask_agent_clis(AgentPrograms programs, const TellAgentCli& tell, const Cancel& stop);

}  // namespace zelk::background
