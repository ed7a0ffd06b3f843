#pragma once
#include "app/state/app_state.h"
#include "base/json/json.h"

namespace zelk::app {

// Whether there is another model for the task's turns, should their own not answer.
bool has_other_model(const App& app, const ThreadState& thread);

// The task waits for a model that doesn't answer, or that a person would have to help: with another one of
// the route it goes on at once, with all that was said and done. Once for each prompt.
void reroute(App& app, ThreadState& thread, json::Value recovery);

}  // namespace zelk::app
