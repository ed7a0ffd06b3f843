#pragma once
#include <optional>
#include <string>
#include <vector>

#include "engine/agent/host.h"
#include "engine/config/run_overrides.h"

namespace zelk::agent {

// What a front end wants of a session.
struct SessionRequest {
    std::string workspace;  // its real path
    Surface surface{};
    config::RunOverrides overrides;  // of this run; provider, model, effort and speed stay with the session
    std::optional<sessions::SessionSelector> resume;  // none: a new one
    bool save = true;
};

struct PreparedSession {
    AgentSession session;
    sessions::LoadedSession loaded;  // but for its history, which the session has
    std::optional<Error> not_saved;  // why a new session can't be stored; it works all the same
};

// Makes a session ready for its first prompt: settings (as loaded for the workspace), model, credential,
// store, history, permissions and tools. The connection to the provider is under way when it returns.
//
// MissingCredentials, with what the user can do as its text; the errors of choosing a model, of credentials
// and of opening a stored session.
Result<PreparedSession> prepare_session(config::Settings settings, const SessionRequest& request,
                                        const Cancel& cancel);

}  // namespace zelk::agent
