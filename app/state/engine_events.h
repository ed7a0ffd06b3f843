#pragma once
#include <memory>
#include <string>

#include "app/engine_link/connection.h"
#include "app/state/app_state.h"

namespace zelk::app {

// Everything that an engine says unasked, in its order: news of its session, questions, its end.
void handle_engine_event(App& app, uint64_t connection, EngineEvent event);

// From now on what this engine says belongs to the thread; what it has said already comes first.
void bind_engine(App& app, ThreadState& thread, std::shared_ptr<EngineConnection> engine);

}  // namespace zelk::app
