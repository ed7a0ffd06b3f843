/*
 * Gets a title for a session from a model on a separate thread and brings it back through the
 * server's queue. name_session collects the typed text and the attached files of a prompt and
 * leaves a callback in session.host.on_passed; when that is called with the prompt's words, it
 * starts the thread. The thread posts its result to take, which stores the title and updates the
 * client. session.awaits_title is set from the start of the thread until take runs.
 */
#include "engine/server/session_title.h"

#include "base/sync/deadline.h"
#include "base/trace/trace.h"
#include "engine/agent/session_title.h"
#include "engine/server/open_sessions.h"
#include "engine/server/updates.h"
#include "engine/sessions/log/record.h"

namespace zelk::server {
namespace {

void take(ServerState& server, const std::string& session_id, const std::string& first_prompt,
          const Result<std::string>& title) {
    ActiveSession* session = find_session(server, session_id);
    if (!session) return;
    // Cleared before the result is looked at, so that a failed suggestion ends the wait too.
    session->awaits_title = false;
    close_replaced(server);
    if (!title) return trace("acp", "no title: {}", title.error().name);
    auto stored = agent::store_suggested_title(*session->agent()->store, first_prompt, *title);
    if (!stored) return trace("acp", "the title isn't stored: {}", stored.error().name);
    if (*stored) (void)server.client.update(session_id, session_info(*title, wall_ms()));
}

}  // namespace

void name_session(ServerState& server, ActiveSession& session, json::Value prompt) {
    // Cleared first, so that the early returns below leave no callback from an earlier prompt
    // behind.
    session.host.on_passed = {};
    if (session.naming.running()) return;
    std::string typed;  // what is attached names nothing by itself
    Texts files;        // and may be long
    for (json::Value block : prompt.items()) {
        if (block["type"].text() == "text") typed += block["text"].text();
        if (const auto file = block["resource"]["text"].text(); !file.empty())
            files.push_back("\n" + std::string(file));
    }
    if (!agent::wants_title(*session.agent(), typed)) return;
    // What a hook has refused no model reads, and what never began names nothing.
    session.host.on_passed = [&server, &session, files, first = agent::opening_prompt(*session.agent(), {}),
                              provider = session.agent()->route.provider,
                              settings = session.agent()->settings->now(),
                              model = session.agent()->route.model](const std::string& words) {
        // The thread works on captured values and the session's id, and doesn't touch the session
        // itself.
        auto work = [=, &server, id = session.id(), cancel = session.closing] {
            std::string text = words;
            // Takes out the first occurrence of each file: "Fix this", a line break and "int x;"
            // become "Fix this" when "int x;" is attached.
            for (const std::string& file : files)
                if (const size_t at = text.find(file); at != text.npos) text.erase(at, file.size());
            auto title =
                agent::suggest_title(*provider, settings->settings, {.model = model, .text = text}, cancel);
            // Without an earlier opening prompt, the words of this one count as the first.
            server.queue.post([&server, id, first = first.empty() ? words : first, title = std::move(title)] {
                take(server, id, first, title);
            });
        };
        session.awaits_title = true;  // first: the answer may be there at once
        auto started = Thread::start("acp-title", std::move(work));
        // Without a thread take won't run, so the flag has to be reset here.
        if (started)
            session.naming = std::move(*started);
        else
            session.awaits_title = false;
    };
}

}  // namespace zelk::server
