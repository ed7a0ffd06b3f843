/*
 * Sees to it that tasks learn of changed memories. note_memory_changed marks every thread as
 * untold, must_hear_memories uses up that mark, and renew_untold_tasks, after a pause, renews the
 * new task if a fresh idle one was connected with an older prompt.
 */
#include "app/memory/changed_memories.h"

#include <poll.h>

#include <algorithm>

#include "app/state/backstage.h"
#include "app/state/threads.h"
#include "background/notes/relevant_memories.h"

namespace zelk::app {
namespace {

constexpr auto kBurst = std::chrono::milliseconds(700);

bool is_outdated(const App& app, const ThreadState& thread) {
    return thread.connection &&
           thread.connection->memories() != background::memory_prompt(app.backstage->store, thread.folder);
}

}  // namespace

void note_memory_changed(App& app) {
    for (const auto& [id, thread] : app.threads) app.backstage->untold_threads.insert(id);
    renew_untold_tasks(app);
}

// Each call raises memory_changes, and only the one whose number is still the latest goes on.
// Changes at 0, 300 and 600 ms lead to one check at about 1300 ms.
void renew_untold_tasks(App& app) {
    const uint64_t change = ++app.backstage->memory_changes;
    app.backstage->run(
        [](const Cancel& stop) {
            return !wait_for_fd(stop.fd(), POLLIN, Deadline::in(kBurst), Cancel::never());
        },
        [change](App& state, bool rested) {
            if (!rested || change != state.backstage->memory_changes) return;
            if (std::ranges::any_of(state.threads, [&](const auto& entry) {
                    return entry.second.fresh && !entry.second.running && is_outdated(state, entry.second);
                }))
                renew_new_task(state);
        });
}

void hear_of_memories(App& app) {
    const uint64_t edits = app.backstage->store.number(background::kMemoryEdits);
    if (std::exchange(app.backstage->memory_edits, edits) == edits)
        renew_untold_tasks(app);
    else
        note_memory_changed(app);
}

bool must_hear_memories(App& app, const ThreadState& thread) {
    // erase comes first, so the mark is spent even where the prompt turns out the same.
    return app.backstage->untold_threads.erase(thread.id) > 0 && is_outdated(app, thread);
}

}  // namespace zelk::app
