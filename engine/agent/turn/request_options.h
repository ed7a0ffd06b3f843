#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// Settles what a turn's requests carry besides the conversation: model, effort, speed, output limit, prompt
// cache. Tells the user what the model can't do now. UltrafastUnavailable.
Result<void> settle_request_options(RunningTurn& turn);

// How much the model reads, once the provider's list has come.
Result<void> learn_window(RunningTurn& turn);

// The effort for the one request after an answer that spent its tokens on thinking: low, where that is less.
std::optional<Effort> lower_effort(const RunningTurn& turn);

// A switch in the environment: on, but for an explicit no.
bool switched_on(const char* variable);

}  // namespace zelk::agent
