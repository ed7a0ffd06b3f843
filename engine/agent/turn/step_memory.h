#pragma once
#include "engine/agent/turn/answer_output.h"
#include "engine/agent/turn/guards.h"
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// What the steps of a turn remember of each other.
struct StepMemory {
    explicit StepMemory(RunningTurn& turn) : output(turn.host, turn.cards) {}

    AnswerOutput output;
    LoopGuards guards;
    bool warned_of_loop{};

    // Answers cut at the output limit.
    std::string carried_text;  // shown already; the next answer goes on with it
    unsigned cuts_in_a_row{};
    bool limit_raised{};
    std::optional<Effort> next_effort;  // for one request

    // Answers that leave the user without a word.
    unsigned silent_tool_steps{};  // in a row
    bool summary_requested{}, empty_reply_nudged{};

    bool ultrafast_noted{}, asked_for_language{};
    uint64_t input_used{};  // tokens of all requests, for a turn with an input limit
};

}  // namespace zelk::agent
