#pragma once
#include "engine/agent/turn/running_turn.h"
#include "engine/agent/turn/step_memory.h"

namespace zelk::agent {

// What comes after an answer without calls: the end of the turn, or nothing when it goes on because the
// answer said nothing, or the user had more to say. The answer stands in no list yet.
Result<std::optional<Ending>> after_final_answer(RunningTurn& turn, StepMemory& memory,
                                                 providers::ModelReply reply);

// The same for an answer that was cut at the output limit. Its complete calls stay in `reply` when they shall
// run; `go_on` is then what the model is told after their results.
struct CutAnswer {
    std::optional<Ending> end;
    bool run_calls{};
    std::string go_on;
};
Result<CutAnswer> after_cut_answer(RunningTurn& turn, StepMemory& memory, providers::ModelReply& reply);

// Takes in what the host has for the model. Whether the turn goes on with it.
bool continue_with_input(RunningTurn& turn, Deadline until = Deadline::in_ms(0));

bool steps_left(const RunningTurn& turn);
void add_recovery_message(TurnLog& log, std::string text);

}  // namespace zelk::agent
