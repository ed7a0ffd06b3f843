/*
 * Takes what the client sends from the queue, one item after another on the thread that calls
 * run(), finds the handler by method name and writes its answer. Until initialize has filled in
 * the abilities, other requests are refused and notifications dropped. When the queue ends,
 * leave() either closes the sessions or, with a turn still running, leaves them as they are, and
 * serve() then destroys the server or lets it live on until the process ends.
 */
#include "engine/server/server.h"

#include <unistd.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/trace/trace.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/server/open_sessions.h"
#include "engine/server/prompt.h"
#include "engine/server/requests.h"

namespace zelk::server {
namespace {

struct Method {
    std::string_view name;
    Answer (*handle)(ServerState&, RequestQueue::Incoming&);
    bool during_prompt = true;
};
constexpr Method kMethods[] = {{"initialize", initialize},
                               {"session/new", new_session},
                               {"session/load", load_session},
                               {"session/resume", resume_session},
                               {"session/close", close_session},
                               {"session/list", list_sessions, false},
                               {"session/prompt", prompt},
                               {"session/cancel", cancel_session},
                               {"session/set_mode", set_mode},
                               {"session/set_config_option", set_config_option},
                               {"_zelk/session/history", session_history},
                               {"_zelk/session/rename", rename_session},
                               {"_zelk/read_permission", read_permission},
                               {"_zelk/tides", change_tides}};

class Server {
public:
    Server(const config::LaunchFlags& flags, std::function<bool(std::string_view)> commands, int input,
           int output)
        : flags_(flags),
          client_(output),
          queue_(input, client_),
          state_{flags_, client_, queue_, Commands(std::move(commands))} {}

    Result<bool> run(const Cancel& stop) {
        TRY(queue_.start());
        // A stop ends the queue, which makes next() return nothing, so that the loop runs out into
        // leave().
        const Cancel::Callback on_stop(stop, [this] { queue_.end(); });
        state_.folder = current_folder().value_or("");
        while (auto incoming = queue_.next()) {
            if (incoming->frame.is_request())
                take_request(*incoming);
            else
                take_notification(incoming->frame);
        }
        return leave();
    }

private:
    void take_request(RequestQueue::Incoming& incoming) {
        // Copied first, since the handler gets the incoming request to change and may move its
        // frame away.
        const rpc::Id id = incoming.frame.id;
        Answer answer = handle(incoming);
        if (!answer) {
            (void)client_.refuse(id, answer.error());
        } else if (!answer->later) {
            (void)client_.reply(id, answer->result);
            if (answer->then) answer->then();
        }
    }

    Answer handle(RequestQueue::Incoming& incoming) {
        std::string_view name = incoming.frame.method;
        if (name != "initialize" && !state_.abilities) return refuse(errors::not_initialized);
        const bool busy = any_busy(state_);
        auto method = std::ranges::find(kMethods, name, &Method::name);
        // These were never requests, or are spoken by embedders of another kind.
        const bool never = name == "$/cancel_request" || name.starts_with("libzelk/");
        // An unknown name is refused differently by state: "foo" gives method_not_found when idle
        // but prompt_in_progress while a session is busy. The second test looks for end() first,
        // so that a missing entry isn't dereferenced. Of the known methods just session/list is
        // refused while busy.
        if (never || (method == std::end(kMethods) && !busy)) return refuse(errors::method_not_found);
        if (method == std::end(kMethods) || (busy && !method->during_prompt))
            return refuse(errors::prompt_in_progress);
        // Running out of memory costs this one request its answer, not the server its loop; other
        // exceptions pass through.
        try {
            return method->handle(state_, incoming);
        } catch (const std::bad_alloc&) {
            return refuse({rpc::kInternalError, "OutOfMemory"});
        }
    }

    // For a cancel this is the second step: the queue's reader already requested it for a matching
    // request in hand or kept. Here it is handled in its turn, after the requests sent before it.
    void take_notification(const rpc::Frame& frame) {
        if (!state_.abilities) return;
        if (frame.method == "$/cancel_request")
            cancel_request(state_, frame);
        else if (frame.method == "session/cancel")
            cancel_turn(state_, frame);
        else
            trace("acp", "notification {} passed over", frame.method.substr(0, 64));
    }

    // Whether everything could be ended in good order. Else turns go on while the process ends around them:
    // what they did is on disk, and the next start can go on with them.
    bool leave() {
        // A busy session whose prompt is already cancelled doesn't count as in a turn, so it
        // doesn't keep the sessions from being closed in order.
        const bool in_turn = std::ranges::any_of(state_.sessions, [](const auto& one) {
            return one.second->busy() && !one.second->prompt->cancelled();
        });
        for (const auto& [id, session] : state_.sessions) {
            // Set before the sessions are destroyed or left behind, so that it holds in both
            // cases.
            session->ends_by_exit = true;
            if (in_turn) agent::end_hooks(*session->agent(), "exit", agent::hooks_end_by());
        }
        if (in_turn) {
            trace("acp", "the client left during a turn");
            // One deadline of 1.25 seconds for all stores together.
            sessions::OpenSession::close_all(Deadline::in_ms(1250));
            return false;
        }
        state_.sessions.clear();
        return true;
    }

    // The order matters: queue_ is built with client_, and state_ refers to the three before it.
    // Destruction runs the other way, so the sessions in state_ go while the queue and the client
    // still exist.
    const config::LaunchFlags flags_;
    Client client_;
    RequestQueue queue_;
    ServerState state_;
};

}  // namespace

Result<int> serve(const config::LaunchFlags& flags, std::function<bool(std::string_view)> commands, int input,
                  int output, const Cancel& stop) {
    // On the heap, so that it can outlive this call; if run() fails, TRY returns early and the
    // server is destroyed as usual.
    auto server = std::make_unique<Server>(flags, std::move(commands), input, output);
    const bool ended = TRY(server->run(stop));
    if (!ended) (void)server.release();  // its threads still use it
    return 0;
}

}  // namespace zelk::server
