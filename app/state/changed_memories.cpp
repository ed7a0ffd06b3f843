/*
 * Brings changed memories to engines that started with older ones. A change can mark the open
 * threads and, after a pause, renew a new task that hasn't run. A marked task hears of it at its
 * next prompt: a job shuts its engine down and resumes the session in another, and then the prompt
 * is asked.
 */
#include "app/state/changed_memories.h"

#include <algorithm>

#include "app/state/backstage.h"
#include "app/state/engine_events.h"
#include "app/state/open_session.h"
#include "app/state/threads.h"
#include "app/state/turn.h"
#include "background/notes/relevant_memories.h"
#include "engine/sessions/store/store.h"

namespace zelk::app {
namespace {

constexpr auto kBurst = std::chrono::milliseconds(700);

// False without a connection, which is why tell_memories can use the connection once this was
// true.
bool is_outdated(const App& app, const ThreadState& thread) {
    return thread.connection &&
           thread.connection->memories() != background::memory_prompt(app.backstage->store, thread.folder);
}

bool is_stored(const ThreadState& thread) {
    return sessions::SessionStore::of_home()->log(thread.id).has_value();
}

}  // namespace

void note_memory_changed(App& app) {
    for (const auto& [id, thread] : app.threads) app.backstage->untold_threads.insert(id);
    renew_untold_tasks(app);
}

void renew_untold_tasks(App& app) {
    // A later change outdates this number: of three within 700 ms, just the last finds its own
    // number again and goes on.
    const uint64_t change = ++app.backstage->memory_changes;
    const auto rests = [](const Cancel& stop) { return !stop.wait(Deadline::in(kBurst)); };
    app.backstage->run(rests, [change](App& state, bool rested) {
        if (!rested || change != state.backstage->memory_changes) return;
        if (std::ranges::any_of(state.threads, [&](const auto& entry) {
                return entry.second.fresh && !entry.second.running && is_outdated(state, entry.second);
            }))
            renew_new_task(state);
    });
}

void hear_of_memories(App& app) {
    const uint64_t edits = app.backstage->store.number(background::kMemoryEdits);
    // With the count of edits unchanged no thread is marked, and just a new task may be renewed.
    if (std::exchange(app.backstage->memory_edits, edits) == edits)
        renew_untold_tasks(app);
    else
        note_memory_changed(app);
}

bool must_hear_memories(App& app, const ThreadState& thread) {
    // The erase comes first: the mark is spent even if the prompt turns out to be the same.
    return app.backstage->untold_threads.erase(thread.id) > 0 && is_outdated(app, thread);
}

// is_stored is asked first, so a thread that isn't stored yet keeps its mark for the next prompt.
void tell_memories(App& app, ThreadState& thread, std::function<void(App&, ThreadState&)> ask) {
    // A task's first prompt is on its way to the only engine that knows the task. The next one tells it.
    if (!is_stored(thread) || !must_hear_memories(app, thread)) return ask(app, thread);
    Backstage& backstage = *app.backstage;
    const uint64_t before = thread.connection->id();
    backstage.connection_threads.erase(before);  // its end is not the turn's
    using Engine = std::shared_ptr<background::EngineConnection>;
    backstage.run(
        [&backstage, old = thread.connection, id = thread.id,
         folder = thread.folder](const Cancel& stop) -> Result<Engine> {
            old->shut_down();  // it holds the session
            Engine engine = TRY(backstage.engines.start(backstage.store, folder, backstage.events(), stop));
            TRY(engine->ask("session/resume", load_session_params(id, folder), stop));
            return engine;
        },
        [id = thread.id, before, stops = thread.stops, ask = std::move(ask)](App& state,
                                                                             Result<Engine> engine) {
            // Meanwhile the thread may have gone or got another engine; the result is then dropped
            // and ask isn't called.
            const auto found = state.threads.find(id);
            if (found == state.threads.end() || found->second.connection->id() != before) return;
            ThreadState& now = found->second;
            // Bound even if the turn was stopped meanwhile, since the old engine is shut down by
            // now.
            if (engine) bind_engine(state, now, *engine);
            if (!engine) return end_turn(state, now, std::unexpected(engine.error()));
            // Another count means a stop came while the engines changed: the turn ends as
            // cancelled and the prompt isn't asked.
            if (now.stops == stops) return ask(state, now);
            end_turn(state, now,
                     json::Document::parse(
                         R"({"result":{"stopReason":"cancelled","_meta":{"zelk":{"recorded":false}}}})"));
        });
}

}  // namespace zelk::app
