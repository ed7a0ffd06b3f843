#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/server/failures.h"
#include "engine/server/prompt.h"
#include "engine/server/prompt_input.h"
#include "engine/server/requests.h"
#include "engine/server/session_title.h"

// Prompts, and what reaches a turn while it runs.
namespace zelk::server {
namespace {

Answer begin_prompt(ServerState& server, Inbox::Incoming& request) {
    json::Value params = request.frame.params;
    if (!params) return refuse(errors::missing_params);
    TRY(check_session(server, params));
    ActiveSession& session = *server.session;
    session.prompt.reset();  // answered already: it ends now
    name_session(server, params["prompt"]);
    session.prompt =
        std::make_unique<Prompt>(server.client, *server.abilities, session, std::move(request.frame));
    if (auto started = session.prompt->start(); !started) {
        session.prompt.reset();
        return refuse(describe(started.error()));
    }
    return Reply{.later = true};
}

}  // namespace

Answer prompt(ServerState& server, Inbox::Incoming& request) {
    if (!server.session || !server.session->busy()) return begin_prompt(server, request);
    json::Value params = request.frame.params;
    if (!zelk_meta(params, "steer").boolean().value_or(false)) return refuse(errors::prompt_in_progress);
    TRY(check_session(server, params));
    auto text = read_text_blocks(params["prompt"]);
    if (!text) return refuse(errors::steering_text_only);
    if (trim(*text) == "/compact") return refuse(errors::steering_compaction);
    auto added = server.session->prompt->steering().add({request.frame.id, std::move(*text)});
    if (added) return Reply{.later = true};
    // The turn ended at this moment: the words begin the next one.
    if (added.error() == "SteeringNotActive") return begin_prompt(server, request);
    return refuse(describe_steering_error(added.error()));
}

Answer cancel_session(ServerState& server, Inbox::Incoming& request) {
    if (!request.frame.params) return refuse(errors::missing_params);
    TRY(check_session(server, request.frame.params));
    if (server.session->busy()) server.session->prompt->cancel();
    return Reply{.result = "null"};
}

void cancel_turn(ServerState& server, const rpc::Frame& notification) {
    if (!check_session(server, notification.params))
        return trace("acp", "session/cancel names another session");
    if (server.session->busy()) server.session->prompt->cancel();
}

void cancel_request(ServerState& server, const rpc::Frame& notification) {
    const rpc::Id id = request_id(notification.params["requestId"]);
    if (id.kind == rpc::Id::Kind::absent || !server.session || !server.session->busy()) return;
    Prompt& prompt = *server.session->prompt;
    if (prompt.request() == id)
        prompt.cancel();
    else if (prompt.steering().withdraw(id))
        (void)server.client.reply(id, steering_result("cancelled", true));
}

}  // namespace zelk::server
