/*
 * Turns what engine connections report into changes of the app's threads. handle_engine_event is
 * the way in: an exit goes to take_leave, events of a connection that has no thread yet are kept,
 * and the rest is taken as news or as a request to answer. bind_engine gives a connection its
 * thread and then plays back what was kept, in order. Both sides share the connection_threads and
 * early_events tables of the backstage, keyed by the connection's id. ask_engine goes the other
 * way, and brings a reply back to the thread if it still lives on the same connection.
 */
#include "app/state/engine_events.h"

#include <algorithm>
#include <utility>

#include "app/state/backstage.h"
#include "app/state/client_tools.h"
#include "app/state/desktop.h"
#include "app/state/project_list.h"
#include "app/state/prompt_content.h"
#include "app/state/reroute.h"
#include "app/state/thread_title.h"
#include "app/state/transcript.h"
#include "app/state/turn.h"
#include "background/desktop/notification.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

// For each connection without a thread. What comes after the 4096th event is dropped, so what is
// kept is an unbroken beginning.
constexpr size_t kMostEarlyEvents = 4096;

// The thread that lives on this connection, if the event's session is its own.
ThreadState* thread_of(App& app, uint64_t connection, std::string_view session) {
    std::string id(session);
    // An empty session means that the caller knows no more than the connection; the binding table
    // then names the thread.
    if (id.empty()) {
        auto bound = app.backstage->connection_threads.find(connection);
        if (bound == app.backstage->connection_threads.end()) return nullptr;
        id = bound->second;
    }
    auto found = app.threads.find(id);
    if (found == app.threads.end()) return nullptr;
    ThreadState& thread = found->second;
    // The id alone isn't enough: the thread may have moved to another engine, and a late event of
    // the former one must not touch it.
    return thread.connection && thread.connection->id() == connection ? &thread : nullptr;
}

// The engine's first title is the prompt's first line, as it was written.
bool is_prompt(const ThreadState& thread, std::string_view title) {
    auto prompt = std::ranges::find_if(
        thread.items, [](const TranscriptItem& item) { return std::holds_alternative<UserMessage>(item); });
    if (prompt == thread.items.end()) return false;
    // White space is evened out on both sides, so a line break in the prompt doesn't hide a match.
    // The title may stand anywhere in the prompt, not just at its start.
    return collapse_white_space(std::get<UserMessage>(*prompt).text).contains(collapse_white_space(title));
}

// A title that the engine found. One that says something is never replaced by one that doesn't. What a model
// or a person wrote as a title stays whole, as it will be in the list at the next start.
void take_title(ThreadState& thread, std::string_view given) {
    std::string_view text = strip_context_blocks(given);
    if (text.empty() || shown_prompt(text) != text) return;  // nobody's words but ours
    std::string title = title_from_message(text);
    if (title.empty() || is_placeholder_title(title)) return;
    // Words that are neither generic nor taken from the prompt were chosen as a title, so the
    // whole text replaces what title_from_message made of it.
    if (!is_generic_title(title) && !is_prompt(thread, text)) title = collapse_white_space(text);
    // A generic title gets in where there is none or another generic one; a title that says
    // something gets in over either kind.
    if (thread.title.empty() || is_generic_title(thread.title) || !is_generic_title(title))
        thread.title = std::move(title);
}

// The engine needs no answer any more: to a call of ours, or to what it asked the person.
void take_back_request(App& app, uint64_t connection, std::string_view request) {
    // The id doesn't tell which of the two it belongs to, so both places are tried. Ids are
    // compared as raw() gave them, here and where the request came in, so both ends must keep to
    // that form.
    cancel_client_call(app, connection, request);
    if (ThreadState* thread = thread_of(app, connection, {}))
        std::erase_if(thread->permissions,
                      [&](const PermissionRequest& each) { return each.request_id == request; });
}

// The update told the end of a call that may have changed files.
bool tells_of_act(const ThreadState& thread, json::Value update) {
    if (update["sessionUpdate"].text() != "tool_call_update" || !update["status"]) return false;
    // tool_calls holds places in thread.items, not the calls themselves; an item that moved would
    // make its entry point to a different one.
    const auto place = thread.tool_calls.find(std::string(update["toolCallId"].text()));
    if (place == thread.tool_calls.end()) return false;
    const auto* call = std::get_if<ToolCallItem>(&thread.items[place->second]);
    return call && call->ended() && call->may_change_files();
}

void take_news(App& app, uint64_t connection, const json::Document& message) {
    json::Value params = message["params"], update = params["update"];
    if (message["method"].text() == "$/cancel_request")
        return take_back_request(app, connection, params["requestId"].raw());
    if (message["method"].text() != "session/update") return;
    ThreadState* thread = thread_of(app, connection, params["sessionId"].text());
    if (!thread) return;
    apply_update(*thread, update);
    // Comes after apply_update, because tells_of_act reads the call as the update has left it. The
    // bool adds one or nothing.
    thread->acts += tells_of_act(*thread, update);
    if (json::Value recovery = update["_meta"]["zelk"]["modelResponseRecovery"]; recovery["state"])
        reroute(app, *thread, recovery);
    if (update["sessionUpdate"].text() == "session_info_update") {
        // take_title may turn the new title down, so the old one is compared and show_title runs
        // just for a real change.
        const std::string before = thread->title;
        take_title(*thread, update["title"].text());
        if (thread->title != before) show_title(app, *thread);
    }
}

conversation::AskedParts asked_of(json::Value request, const ToolCallItem& call) {
    using Part = conversation::AskedPart::Kind;
    conversation::AskedParts parts = conversation::read_asked_parts(request["_meta"]["zelk"]["asked"]);
    // Only the window has words for this tool of its own.
    if (call.name == "computer_use")
        parts.insert(parts.begin(), {Part::subject, printable(tool_call_subject(call), Keep::lines)});
    return parts;
}

// Files the request under the thread's permissions, where it waits under its request_id;
// take_back_request finds it by that id if the engine withdraws it. The person is then alerted as
// the settings allow.
void ask_permission(App& app, ThreadState& thread, json::Value params, std::string request_id) {
    const ToolCallItem call = read_tool_call(params["toolCall"]);
    const bool is_question = params["toolCall"]["_meta"]["zelk"]["question"].boolean().value_or(false);
    thread.permissions.push_back({.title = call.title,
                                  .kind = call.kind,
                                  .asked = asked_of(params["toolCall"], call),
                                  .notes = call.output_text,
                                  .options = read_permission_options(params["options"]),
                                  .is_question = is_question,
                                  .request_id = std::move(request_id),
                                  .connection = thread.connection});
    thread.recovery_message.clear();  // now it waits for the person
    const Backstage& backstage = *app.backstage;
    // The notification is for somebody who looks elsewhere, so an active window gets none. The
    // sound below depends on its setting alone.
    if (!backstage.host.is_active() && backstage.store.flag("notifications")) {
        background::show_notification(
            translate(is_question ? "Zelk has a question"_t : "Zelk needs your OK"_t),
            thread.title.empty() ? translate("Task") : thread.title);
    }
    if (backstage.store.flag("sound")) play_question_sound();
    // A request in a thread that isn't open must not move the transcript that the person is
    // reading.
    if (thread.id == app.current_thread_id) app.follow_transcript = true;
}

void answer_request(App& app, uint64_t connection, json::Document message) {
    json::Value params = message["params"];
    // Looked up by connection, without the session, so that a request for a foreign session still
    // finds the engine that has to be refused.
    ThreadState* thread = thread_of(app, connection, {});
    if (!thread) return;
    std::string_view method = message["method"].text();
    // A copy of its own: the message may be moved into begin_client_call below, and refuse needs
    // the id after that.
    std::string request_id(message["id"].raw());
    background::EngineConnection& engine = *thread->connection;
    // A request that names no session passes; one that names another than this thread's is
    // refused.
    if (auto session = params["sessionId"].string(); session && *session != thread->id)
        return engine.refuse(request_id);
    if (method == "session/request_permission")
        return ask_permission(app, *thread, params, std::move(request_id));
    // The method is compared before the message is moved away. An unknown method and a call that
    // didn't begin end in the same refusal, so the engine isn't left waiting.
    if (method != "libzelk/tool_call" || !begin_client_call(app, *thread, request_id, std::move(message)))
        engine.refuse(request_id);
}

void take_leave(App& app, uint64_t connection, std::string reason) {
    // Must come before the erase below: with an empty session, thread_of finds the thread through
    // connection_threads.
    ThreadState* thread = thread_of(app, connection, {});
    app.backstage->connection_threads.erase(connection);
    app.backstage->early_events.erase(connection);
    cancel_client_calls(app, connection);
    if (!thread) return;
    if (reason.empty()) reason = "Session disconnected. Send again to reconnect."_t.english;
    end_turn(app, *thread, fail("EngineDisconnected", std::move(reason)));
}

}  // namespace

void handle_engine_event(App& app, uint64_t connection, background::EngineEvent event) {
    Backstage& backstage = *app.backstage;
    // Handled ahead of the check for a binding, so an exit is never put among the early events;
    // for an unbound connection it clears what was kept.
    if (event.kind == background::EngineEvent::Kind::exited)
        return take_leave(app, connection, std::move(event.reason));
    if (!backstage.connection_threads.contains(connection)) {
        auto& early = backstage.early_events[connection];
        if (early.size() < kMostEarlyEvents) early.push_back(std::move(event));
        return;
    }
    if (event.kind == background::EngineEvent::Kind::notification)
        take_news(app, connection, event.message);
    else
        answer_request(app, connection, std::move(event.message));
}

void ask_engine(App& app, const ThreadState& thread, std::string_view method, std::string_view params,
                ThreadReply done) {
    // The thread must have a connection here. The callback keeps ids instead of references,
    // because the thread may be closed before the reply comes.
    thread.connection->request(
        method, params,
        [door = app.backstage->door, id = thread.id, connection = thread.connection->id(),
         done = std::move(done)](background::EngineConnection::Reply reply) {
            door->push([=, reply = std::move(reply)](App& state) mutable {
                auto found = state.threads.find(id);
                if (found == state.threads.end() || !found->second.connection) return;
                // After a reconnect the thread has the same id but another connection, and a reply
                // from the former engine is dropped.
                if (found->second.connection->id() == connection)
                    done(state, found->second, std::move(reply));
            });
        });
}

void bind_engine(App& app, ThreadState& thread, std::shared_ptr<background::EngineConnection> engine) {
    const uint64_t id = engine->id();
    // The connection and the table entry must both stand before the playback below: without the
    // entry the events would be kept again, and without the connection thread_of would find
    // nobody.
    thread.connection = std::move(engine);
    app.backstage->connection_threads[id] = thread.id;
    // Takes the list out of the table, so the loop walks over events that no handler can reach
    // through early_events.
    auto early = app.backstage->early_events.extract(id);
    if (!early) return;
    for (background::EngineEvent& event : early.mapped()) handle_engine_event(app, id, std::move(event));
}

}  // namespace zelk::app
