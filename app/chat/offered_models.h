#pragma once
#include <vector>

#include "app/state/thread_state.h"
#include "background/providers/live_models.h"

namespace zelk::app {

// The models of the picker: what the engine offers, and what the person's connections serve right now.
std::vector<ConfigChoice> offered_models(const ConfigOption& option, const background::LiveModels& live);

}  // namespace zelk::app
