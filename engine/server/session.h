#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/sync/thread.h"
#include "engine/agent/worker.h"
#include "engine/server/turn_host.h"

namespace zelk::server {

class Prompt;

// The models of the providers that a person has beside the session's own, as they listed them lately.
struct OtherModels {
    struct Listed {
        Texts models;       // none: it can't be used
        int64_t next_ms{};  // when to ask again
    };
    std::map<ProviderKind, Listed> by_provider;
};

// A session that this process has open, with all that belongs to it. The requests' thread owns it.
struct ActiveSession {
    ActiveSession(Client& client, const ClientAbilities& abilities, const OtherModels& others,
                  agent::AgentSession agent);
    ~ActiveSession();  // ends its prompt, and closes what is stored

    const std::string& id() const { return id_; }
    // As the last prompt left it, with what was chosen since. Hold it while you read it; any thread.
    std::shared_ptr<const agent::AgentSession> agent() const { return worker.session(); }
    bool busy() const;           // a prompt runs whose answer isn't on its way yet
    void stop();                 // cancels the prompt and waits for its end
    bool runs_commands() const;  // that go on after their turn, and end with the session
    // Its title and when it was last worked on, as an update; any thread.
    std::string info() const;
    // As the provider lists it, else as it's known without a list.
    providers::ModelInfo model_info(std::string_view model) const;

    std::shared_ptr<const rpc::Frame> opened_by;  // the last request that said how it is to be
    ClientHost host;
    agent::Worker worker;                      // of each prompt; between them it rests
    std::atomic<bool> broken_off{};            // the last turn, with its process: it may be gone on with
    std::vector<providers::ModelInfo> models;  // that its provider lists, once that is known
    const OtherModels& others;                 // the server's
    Cancel closing;
    Thread listing, listing_others;                   // ask the provider for them, and the others for theirs
    Thread naming;                                    // asks a model for a title, once
    std::atomic<bool> awaits_title{};                 // it hasn't answered yet
    std::map<std::string, std::string> servers_told;  // by name: why it can't be used, as the client knows
    std::shared_ptr<void> servers_watch;
    std::string options;             // the choices as the client knows them, JSON
    std::unique_ptr<Prompt> prompt;  // the last one
    bool ends_by_exit{};             // of the process; else the client closed it

private:
    const std::string id_;
};

}  // namespace zelk::server
