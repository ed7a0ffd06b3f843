#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/events.h"

namespace zelk::agent {

// The last prompts of this process, of all its sessions, for reports on what it did.
struct RecentPrompt {
    uint64_t number{};                       // from 1 on, in the order of their start
    int64_t started_at_ms{}, ended_at_ms{};  // ended: 0 while it runs
    uint64_t bytes{};
    uint64_t subagent{};  // whose it is: see subagent_number()
    std::string session, model, effort, preview;
    TurnEnd::Outcome outcome{};
};
uint64_t note_prompt(std::string_view session, bool of_subagent, std::string_view model,
                     std::string_view effort, std::string_view prompt);  // its number
void note_prompt_end(uint64_t number, TurnEnd::Outcome outcome);
std::vector<RecentPrompt> recent_prompts();  // at most 128, the oldest first

// Of the session of a subagent that has worked in this process: from 1 on, in that order. 0: it is none.
uint64_t subagent_number(std::string_view session);

}  // namespace zelk::agent
