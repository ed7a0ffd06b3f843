#pragma once
#include <expected>

#include "engine/config/launch_options.h"
#include "engine/server/commands.h"
#include "engine/server/ending_servers.h"
#include "engine/server/errors.h"
#include "engine/server/initialize.h"
#include "engine/server/request_queue.h"
#include "engine/server/session.h"
#include "engine/tools/mcp/loaded_tools.h"

// The requests of a client, one function each. They run one after another; only prompts go on by themselves.
namespace zelk::server {

// A session that is closed because the client went on with another one. A prompt opens it again as it was.
struct ReplacedSession {
    std::shared_ptr<const rpc::Frame> opened_by;
    std::string folder;  // where it worked: by now the request's may lead elsewhere
    PermissionMode mode{};
    ModelChoice model;
    std::vector<policy::Grant> grants;             // by its person, for this session
    std::vector<tools::LoadedTools::Known> tools;  // of its servers, as its requests had them
    std::map<std::string, std::string> servers_told;
    std::shared_ptr<sessions::OpenSession> store;  // of one that had no turn: nothing of it is on disk
};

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
    // The open ones: that which the client began to work with last, and those whose turns still run.
    std::string newest;
    std::map<std::string, std::unique_ptr<ActiveSession>, std::less<>> sessions;
    std::map<std::string, ReplacedSession, std::less<>> replaced;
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

// The session that the request names, where it is open.
using Named = std::expected<ActiveSession*, rpc::ErrorBody>;
Named check_session(const ServerState& server, json::Value params);
// The same for who works with it: one that was replaced is opened again.
Named reopen_session(ServerState& server, json::Value params, const Cancel& cancel);

}  // namespace zelk::server
