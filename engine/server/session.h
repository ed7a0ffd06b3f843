#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "base/sync/thread.h"
#include "engine/agent/host.h"

namespace zelk::server {

class Prompt;

// The session that this process serves, with all that belongs to it: there is one at a time, or none. The
// requests' thread owns it. While a prompt runs, `agent` is the prompt's.
struct ActiveSession {
    ActiveSession();
    ~ActiveSession();  // ends its prompt, and closes what is stored

    const std::string& id() const { return agent.setup.session_id; }
    bool busy() const;  // a prompt runs whose answer isn't on its way yet
    void stop();        // cancels the prompt and waits for its end
    // Its title and when it was last worked on, as an update. Of the thread that has `agent`.
    std::string info() const;

    agent::AgentSession agent;
    std::atomic<bool> broken_off{};            // the last turn, with its process: it may be gone on with
    std::vector<providers::ModelInfo> models;  // that its provider lists, once that is known
    Cancel closing;
    Thread listing;                  // asks the provider for them
    Thread naming;                   // asks a model for a title, once
    std::string options;             // the choices as the client knows them, JSON
    std::unique_ptr<Prompt> prompt;  // the last one
};

}  // namespace zelk::server
