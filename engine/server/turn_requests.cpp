/*
 * Answers the client's prompts and cancellations for the sessions of one server. A prompt to a
 * session at rest starts a turn; one to a busy session has to be marked as steering and goes as
 * mail into the agent's inbox, for the running turn to take. Both are answered later, refusals at
 * once. Cancelling works on the running prompt of a session or, by request id, on a steering
 * message that still waits in an inbox; the id written as JSON links the two.
 */
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/subagents/team.h"
#include "engine/server/failures.h"
#include "engine/server/open_sessions.h"
#include "engine/server/prompt.h"
#include "engine/server/prompt_input.h"
#include "engine/server/requests.h"
#include "engine/server/session_title.h"

// Prompts, and what reaches a turn while it runs.
namespace zelk::server {
namespace {

constexpr size_t kMostSteeringBytes = 65536;

Answer begin_prompt(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    if (!params) return refuse(errors::missing_params);
    const Named named = reopen_session(server, params, request.cancel);
    // Asked ahead of the error: a client that cancelled while the session was being opened gets a
    // cancelled turn, not a failure.
    if (!named && request.cancel.requested())
        return Reply{.result = R"({"stopReason":"cancelled","_meta":{"zelk":{"recorded":false}}})"};
    if (!named) return refuse(unrecorded(named.error()));
    ActiveSession& session = **named;
    // Has to go before the new one is made: make_unique runs ahead of the assignment, so two
    // prompts would share the session for a moment.
    session.prompt.reset();  // answered already: it ends now
    if (!server.commands.find(params)) name_session(server, session, params["prompt"]);
    session.host.expect_other_model(zelk_meta(params, "hasOtherModel").boolean().value_or(false));
    server.newest = session.id();
    server.queue.keep();
    // Takes the request over, so nothing below may read it.
    session.prompt = std::make_unique<Prompt>(server.client, session, server.commands, std::move(request),
                                              [&server] { close_replaced(server); });
    if (auto started = session.prompt->start(); !started) {
        session.prompt.reset();
        return refuse(unrecorded(describe(started.error())));
    }
    return Reply{.later = true};
}

}  // namespace

Answer prompt(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    const ActiveSession* session = find_session(server, params["sessionId"].text());
    // A session that isn't open counts as idle: begin_prompt() opens it again.
    if (!session || !session->busy()) return begin_prompt(server, request);
    if (!zelk_meta(params, "steer").boolean().value_or(false)) return refuse(errors::prompt_in_progress);
    auto text = read_text_blocks(params["prompt"]);
    if (!text) return refuse(errors::steering_text_only);
    if (const auto command = server.commands.read(*text);
        command && command->kind == LocalCommand::Kind::compact)
        return refuse(errors::steering_compaction);
    if (text->empty()) return refuse(errors::steering_empty);
    if (text->size() > kMostSteeringBytes) return refuse(errors::steering_too_long);
    // The id is kept as JSON text, which cancel_request() compares to find this mail.
    sessions::Mail mail{.ref = rpc::id_json(request.frame.id), .this_turn = true};
    mail.content.text = std::move(*text);
    const auto agent = session->agent();
    // Not moved, as the same mail may have to be posted again below.
    auto posted = agent->inbox->post(mail);
    if (!posted && posted.error() == "TurnOver") {
        // The turn ended at this moment: the words begin the next one. While subagents still work, it belongs
        // to the same prompt.
        if (!agent->team || !agent->team->busy()) return begin_prompt(server, request);
        mail.this_turn = false;
        posted = agent->inbox->post(std::move(mail));
    }
    if (posted) return Reply{.later = true};
    return refuse(errors::steering_queue_full);
}

Answer cancel_session(ServerState& server, RequestQueue::Incoming& request) {
    if (!request.frame.params) return refuse(errors::missing_params);
    const json::Value params = request.frame.params;
    if (server.replaced.contains(params["sessionId"].text()))
        return Reply{.result = "null"};  // it does nothing
    ActiveSession* session = TRY(check_session(server, params));
    // An idle session is no error: the answer is null as well.
    if (session->busy()) session->prompt->cancel();
    return Reply{.result = "null"};
}

void cancel_turn(ServerState& server, const rpc::Frame& notification) {
    ActiveSession* session = find_session(server, notification.params["sessionId"].text());
    if (!session) return trace("acp", "session/cancel names no open session");
    if (session->busy()) session->prompt->cancel();
}

void cancel_request(ServerState& server, const rpc::Frame& notification) {
    const rpc::Id id = request_id(notification.params["requestId"]);
    if (id.kind == rpc::Id::Kind::absent) return;
    for (const auto& [session_id, session] : server.sessions) {
        if (!session->busy()) continue;
        if (session->prompt->request() == id) return session->prompt->cancel();
        sessions::Inbox& inbox = *session->agent()->inbox;
        // The reply goes out only if take_back() succeeds, so a mail that the turn got first isn't
        // called cancelled.
        for (const sessions::Mail& mail : inbox.waiting())
            if (mail.ref == rpc::id_json(id) && inbox.take_back(mail.number))
                (void)server.client.reply(id, steering_result("cancelled", true));
    }
}

}  // namespace zelk::server
