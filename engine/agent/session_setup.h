#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/host.h"
#include "engine/config/run_overrides.h"
#include "engine/sessions/host_session.h"

namespace zelk::agent {

// A saved session to go on with.
struct StoredSession {
    std::shared_ptr<sessions::OpenSession> store;
    sessions::LoadedSession loaded;
};
// One of an earlier version becomes one of today first. `tell`: should that take long, a person may read so.
using Tell = std::function<void(std::string_view text)>;
Result<StoredSession> open_stored_session(const sessions::SessionSelector& selector, const Tell& tell);
// The same without reading it.
Result<std::shared_ptr<sessions::OpenSession>> open_saved(sessions::SessionSelector selector,
                                                          const Tell& tell = {});

// What a front end wants of a session.
struct SessionRequest {
    std::shared_ptr<config::ActiveSettings> settings;  // of the folder that it works in
    Surface surface{};
    config::RunOverrides overrides;  // of this run; provider, model, effort and speed stay with the session
    std::optional<StoredSession> stored;  // none: a new one
    bool save = true;
    std::string profile;  // the persona that it works as; empty: the main one
    // Its permission mode goes before that of `overrides`, which no flag named: it's the terminal's now.
    bool profile_sets_mode{};
    tools::Workshop beside;  // another agent's of this process: what the two can share they do
    std::shared_ptr<sessions::RecordKeeper> keeper;  // of a new one's record, in place of a log
    // The front end's own, as in AgentSetup:
    std::string base_prompt;
    Texts system_texts;
    std::optional<uint64_t> command_limit_ms;
    std::string persons_words{};
    std::vector<tools::Tool> tools;  // the client's: each takes the place of a built-in one of its name
};

struct PreparedSession {
    AgentSession session;
    sessions::LoadedSession loaded;  // of a stored one, but for its history, which the session has
    CredentialSource credential{};   // what its requests authenticate with now
    Texts notes;                     // for the user: what of the request was not kept
    std::string credential_trouble;  // in a terminal: why turns will fail until that is put right
};

// Makes a session ready for its first prompt: model, credential, store, history, permissions and tools. The
// connection to the provider is under way when it returns.
//
// MissingCredentials, with what the user can do as its text; InvalidProfile; the errors of choosing a model
// and of credentials.
Result<PreparedSession> prepare_session(SessionRequest request, const Cancel& cancel);

// "~/a no longer exists · this session now works in ~/b"
std::string folder_gone_text(std::string_view before, std::string_view now);

// "2 prompts you sent before zelk stopped were not delivered": the open inputs of a stored session.
std::string undelivered_text(size_t prompts);

}  // namespace zelk::agent
