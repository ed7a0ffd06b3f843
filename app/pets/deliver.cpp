/*
 * Takes a message typed to a pet to an agent thread, and says whether it was sent, refused or has
 * to be tried again. A named thread gets it through answer_task, which may first have to reopen
 * that thread; without a name, an empty prepared task is used. A `not_ready` result changes
 * nothing about the message, so the caller keeps it and calls again.
 */
#include "app/pets/deliver.h"

#include <algorithm>

#include "app/state/changed_memories.h"
#include "app/state/engine_events.h"
#include "app/state/project_list.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "background/engine/connection.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// `running` is read before sending, since sending may itself start a turn. The notice is emptied
// first, so that what stands there after a failure becomes the reason; either way the earlier
// notice is put back.
Delivery send(App& app, const std::string& id, const Message& message) {
    const bool queued = app.threads.at(id).running;
    const std::string before = std::exchange(app.notice, {});
    if (send_message_to_thread(app, id, message, true)) {
        app.notice = before;
        return {.kind = Delivery::Kind::sent, .thread = id, .queued = queued};
    }
    return {.kind = Delivery::Kind::refused, .words = std::exchange(app.notice, before)};
}

// Tasks that weren't looked at for a while have no engine any more: that one is opened anew, once.
Delivery answer_task(App& app, const std::string& id, const Message& message, bool first) {
    // Only the first try selects a thread that has no engine; a later one sends regardless, and a
    // failure then comes back as a refusal.
    const auto open = app.threads.find(id);
    if (app.opening_thread_id == id || (open != app.threads.end() && open->second.opening)) return {};
    if (open != app.threads.end()) {
        const ThreadState& thread = open->second;
        const bool hears = thread.running || has_engine(thread);
        if (hears || !first) return send(app, id, message);
    }
    if (!find_sidebar_thread(app, id))
        return {.kind = Delivery::Kind::refused,
                .words = translate("This chat is no longer there. Start a new task.")};
    if (first) select_thread(app, id);
    return {};
}

}  // namespace

Delivery deliver_to_agent(App& app, const std::string& thread, const Message& message, bool first) {
    if (app.provider_missing)
        return {.kind = Delivery::Kind::refused, .words = translate("Connect a provider in Settings first.")};
    if (!thread.empty()) return answer_task(app, thread, message, first);
    const auto ready = std::ranges::find_if(app.threads, [&](const auto& entry) {
        const ThreadState& each = entry.second;
        return each.fresh && each.loaded && !has_messages(each) && !each.running &&
               each.folder == app.working_folder && has_engine(each);
    });
    if (ready == app.threads.end()) {
        prepare_new_task(app);
        return {};
    }
    if (must_hear_memories(app, ready->second)) {
        renew_new_task(app);
        return {};
    }
    // Copied, so that the id doesn't hang on the map entry while sending.
    const std::string id = ready->first;
    // The person goes on writing what they had begun: the next one that is ready takes its place.
    if (app.current_thread_id == id) app.current_thread_id.clear();
    return send(app, id, message);
}

}  // namespace zelk::app
