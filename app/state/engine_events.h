#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "app/state/app_state.h"
#include "background/engine/connection.h"

namespace zelk::app {

// Everything that an engine says unasked, in its order: news of its session, questions, its end.
void handle_engine_event(App& app, uint64_t connection, background::EngineEvent event);

// Asks the thread's engine. `done` gets the answer on the UI thread, unless the thread is closed by then or
// lives on another engine.
using ThreadReply =
    std::function<void(App& app, ThreadState& thread, background::EngineConnection::Reply reply)>;
void ask_engine(App& app, const ThreadState& thread, std::string_view method, std::string_view params,
                ThreadReply done);

// From now on what this engine says belongs to the thread; what it has said already comes first.
void bind_engine(App& app, ThreadState& thread, std::shared_ptr<background::EngineConnection> engine);

inline bool has_engine(const ThreadState& thread) { return thread.connection && thread.connection->alive(); }

}  // namespace zelk::app
