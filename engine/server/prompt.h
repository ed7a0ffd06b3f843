#pragma once
#include <atomic>

#include "base/sync/thread.h"
#include "engine/agent/host.h"
#include "engine/server/commands.h"
#include "engine/server/initialize.h"
#include "engine/server/request_queue.h"
#include "engine/server/session.h"

namespace zelk::server {

// One prompt, from its request to its answer. It runs on a thread of its own, which the destructor waits for.
class Prompt {
public:
    Prompt(Client& client, ActiveSession& session, const Commands& commands, RequestQueue::Incoming request,
           std::function<void()> over);  // once it is answered
    Result<void> start();

    const rpc::Id& request() const { return request_.id; }
    void cancel();
    bool cancelled() const { return cancel_.requested(); }
    bool answered() const { return answered_; }  // or about to be: the next prompt may come

private:
    struct Outcome {
        std::string_view stop_reason;
        std::string result;                   // of the request
        std::optional<rpc::ErrorBody> error;  // in its place
    };
    void run();
    Outcome run_turn();
    Result<void> work_off(Result<void> begun);
    void stop();
    Outcome carry_out(const LocalCommand& command);
    Outcome compact();
    Outcome run_compaction();
    Outcome after_turn(const agent::TurnEnd& end);
    void answer(const Outcome& outcome);

    Client& client_;
    ActiveSession& session_;
    const Commands& commands_;
    const rpc::Frame request_;
    const std::optional<LocalCommand> command_;  // in place of a turn
    const std::string options_;                  // the choices as they are, for a command
    const Cancel cancel_;                        // whoever reads the client's requests may use it, too
    const std::function<void()> over_;
    std::atomic<bool> answered_{false};
    const Cancel::Callback on_cancel_;
    Thread thread_;
};

// The answer to a prompt that steered a turn.
std::string steering_result(std::string_view stop_reason, bool dropped);

}  // namespace zelk::server
