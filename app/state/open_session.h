#pragma once
#include <memory>
#include <string>
#include <vector>

#include "app/state/thread_state.h"
#include "background/engine/connection.h"
#include "background/store/app_store.h"

// Blocking conversations with an engine that has just started.
namespace zelk::app {

struct OpenedSession {
    std::string id;
    std::shared_ptr<background::EngineConnection> engine;
    std::vector<ConfigOption> options;
};
// A new session in the folder, with the choices that the person made for earlier ones. The error's text is
// for people.
Result<OpenedSession> open_new_session(std::shared_ptr<background::EngineConnection> engine,
                                       const background::AppStore& store, const std::string& folder,
                                       const Cancel& cancel);

// The same with the choices of another session, as far as they are offered. One that is refused is an error.
Result<OpenedSession> open_session_like(const std::vector<ConfigOption>& choices,
                                        std::shared_ptr<background::EngineConnection> engine,
                                        const std::string& folder, const Cancel& cancel);

std::string load_session_params(std::string_view id, std::string_view folder);

// The last messages of a stored session, for when no engine can open it.
std::vector<TranscriptItem> read_last_messages(std::string_view id);
int64_t last_message_ms(std::string_view id);  // when it was written; 0: there is none

}  // namespace zelk::app
