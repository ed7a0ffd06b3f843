#pragma once
#include <expected>

#include "engine/config/launch_options.h"
#include "engine/server/commands.h"
#include "engine/server/ending_servers.h"
#include "engine/server/errors.h"
#include "engine/server/initialize.h"
#include "engine/server/request_queue.h"
#include "engine/server/session.h"

// The requests of a client, one function each. They run one after another; only prompts go on by themselves.
namespace zelk::server {

struct ServerState {
    const config::LaunchFlags& flags;  // of the command line
    Client& client;
    RequestQueue& queue;
    const Commands commands;
    std::string folder;                        // where sessions work that name none
    std::optional<ClientAbilities> abilities;  // none: not initialized
    struct Notice {
        std::string text;
        bool warning{};
    };
    std::vector<Notice> notices;  // for the first session
    OtherModels others;
    EndingServers ending;
    std::unique_ptr<ActiveSession> session, before;  // before: the last one, until the client has its answer
};

struct Reply {
    std::string result;
    std::function<void()> then = {};  // what the client hears after it
    bool later = false;               // somebody else answers
};
using Answer = std::expected<Reply, rpc::ErrorBody>;
inline std::unexpected<rpc::ErrorBody> refuse(rpc::ErrorBody error) {
    return std::unexpected(std::move(error));
}

Answer initialize(ServerState& server, RequestQueue::Incoming& request);
Answer new_session(ServerState& server, RequestQueue::Incoming& request);
Answer load_session(ServerState& server, RequestQueue::Incoming& request);
Answer resume_session(ServerState& server, RequestQueue::Incoming& request);
Answer close_session(ServerState& server, RequestQueue::Incoming& request);
Answer list_sessions(ServerState& server, RequestQueue::Incoming& request);
Answer rename_session(ServerState& server, RequestQueue::Incoming& request);
Answer session_history(ServerState& server, RequestQueue::Incoming& request);
Answer prompt(ServerState& server, RequestQueue::Incoming& request);  // while one runs, it may steer
Answer cancel_session(ServerState& server, RequestQueue::Incoming& request);
Answer set_mode(ServerState& server, RequestQueue::Incoming& request);
Answer set_config_option(ServerState& server, RequestQueue::Incoming& request);
Answer read_permission(ServerState& server, RequestQueue::Incoming& request);
Answer change_tides(ServerState& server, RequestQueue::Incoming& request);

// Notifications.
void cancel_request(ServerState& server, const rpc::Frame& notification);
void cancel_turn(ServerState& server, const rpc::Frame& notification);

// Whether the request names the session that is open.
std::expected<void, rpc::ErrorBody> check_session(const ServerState& server, json::Value params);

// Tells the client something beside the conversation: as a notice, or as the agent's words.
void say(ServerState& server, std::string_view text, bool warning = false);

}  // namespace zelk::server
