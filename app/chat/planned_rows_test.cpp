/*
 * Checks that PlannedRows, which keeps what it made of a conversation between two calls of plan,
 * gives the same rows as a fresh instance once the same task comes with another connection.
 */
#include "app/chat/planned_rows.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "background/engine/connection.h"

namespace zelk::app {
namespace {

ThreadState opened(std::vector<TranscriptItem> items) {
    ThreadState thread;
    thread.id = "task";
    thread.loaded = true;
    thread.items = std::move(items);
    Command engine;
    engine.argv = {"cat"};
    // Each call starts a connection of its own, so two threads made here share their id and differ
    // in their engine.
    thread.connection =
        background::EngineConnection::start(std::move(engine), [](auto&, const auto&) {}).value();
    return thread;
}

// As after its worktree was removed: the engine that tells the task anew tells fewer items.
TEST(PlannedRows, AreMadeAnewForATaskThatWasOpenedAgain) {
    const ToolCallItem call{.id = "1", .name = "shell", .kind = "execute", .status = "completed"};
    const AgentMessage answer{"Done."};
    // Both have seven items and a user message at index 5, so the number of items doesn't tell
    // them apart.
    const ThreadState before = opened({UserMessage{"fix it"}, Thought{}, AgentMessage{"I'll do that."}, call,
                                       answer, UserMessage{"thanks"}, answer}),
                      after = opened({UserMessage{"fix it"}, call, answer, UserMessage{"thanks"}, answer,
                                      UserMessage{"more"}, answer});
    const PlannedRows::Asks asks{.work_shows = [](size_t) { return false; },
                                 .has_checkpoint = [](size_t) { return false; }};
    PlannedRows rows, fresh;
    rows.plan(before, asks);
    rows.plan(after, asks);
    fresh.plan(after, asks);
    // Compares kind, within and place; a difference in space, prompt or seconds would pass.
    EXPECT_TRUE(std::ranges::equal(rows.rows(), fresh.rows(), &PlannedRow::is_same_row));
}

}  // namespace
}  // namespace zelk::app
