/*
 * Checks that a task learns of changed memories without losing its conversation, by driving the
 * app against a scripted model and searching the requests that reach it. Most steps write to the
 * store with remember, tell the app with note_memory_changed, then send a message with say.
 * Whether a task got a new engine shows in its connection's id. The list's filter is tested
 * without a window, on records made by hand.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "app/memory/memory_list.h"
#include "app/state/changed_memories.h"
#include "app/state/checkpoints/turn_checkpoints.h"
#include "app/state/submit.h"
#include "app/state/test_window.h"
#include "app/state/threads.h"
#include "app/state/turn.h"

namespace zelk::app {
namespace {

class RememberingWindow : public testing::Test, protected TestWindow {
protected:
    // Writes to the store alone. The tests announce the change themselves, and so choose the
    // moment at which the app hears of it.
    void remember(const std::string& content) {
        ASSERT_TRUE(store->in_database([&](background::Database& database) {
            return background::add_memory(database,
                                          {.scope = "project", .folder = home / "work", .content = content});
        }));
    }
    // The answer is queued before the prompt is sent, so that the model has it when the request
    // comes. Waiting for idle at the end keeps the next message out of a turn that still runs.
    void say(const std::string& prompt, const std::string& answer) {
        model.add({.text = answer});
        submit_composer_message(*app, prompt);
        ASSERT_TRUE(
            until([&] { return current_thread(*app) && transcript().ends_with("A:" + answer + "|"); }));
        ASSERT_TRUE(until_idle());
    }
    // Searches all requests since the start, so once true for some words it stays true: a check
    // proves something only with words that weren't sent before.
    bool model_knows(std::string_view memory) {
        const auto requests = model.requests();
        return std::ranges::any_of(requests,
                                   [&](const auto& request) { return request.http.body.contains(memory); });
    }
};

TEST_F(RememberingWindow, TellsAStartedTaskWithItsNextMessage) {
    open();
    ASSERT_TRUE(until_ready());
    remember("Deploys on Fridays");
    note_memory_changed(*app);
    say("when do we ship?", "Soon.");  // before the task that waited could be renewed
    EXPECT_TRUE(model_knows("Deploys on Fridays"));

    const auto engine = shown().connection->id();
    say("and now?", "Still.");
    EXPECT_EQ(shown().connection->id(), engine) << "nothing is new";
    remember("Likes tea");
    renew_untold_tasks(*app);  // by the agent, which knows it
    say("and now?", "As ever.");
    EXPECT_EQ(shown().connection->id(), engine);
    // Until this call the task keeps its engine, though "Likes tea" is in the store already. The
    // next message then goes to a new one, and the transcript must still begin with the old turns.
    note_memory_changed(*app);
    say("and then?", "Tea.");
    EXPECT_NE(shown().connection->id(), engine);
    EXPECT_TRUE(model_knows("Likes tea"));
    EXPECT_TRUE(transcript().starts_with("U:when do we ship?|A:Soon.|U:and now?|")) << transcript();

    remember("Hates coffee");
    note_memory_changed(*app);
    submit_composer_message(*app, "and after that?");
    // No answer is queued for this prompt. It is stopped once sent, and its text must return to
    // the composer instead of being lost.
    ASSERT_TRUE(until([&] { return shown().pending_turn && shown().pending_turn->sent; }));
    stop_current_task(*app);  // no engine has heard it yet
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(app->composer.text, "and after that?");
    close();
}

TEST_F(RememberingWindow, LeavesATaskWhoseFirstPromptIsOnItsWayToItsEngine) {
    open();
    ASSERT_TRUE(until_ready());
    model.add({.text = "Soon."});
    submit_composer_message(*app, "when do we ship?");
    // The change comes after the first prompt was submitted. That turn must still end with one
    // prompt and one answer, and the next message brings the memory.
    remember("Deploys on Fridays");
    note_memory_changed(*app);
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(transcript(), "U:when do we ship?|A:Soon.|");
    say("and now?", "On Friday.");
    EXPECT_TRUE(model_knows("Deploys on Fridays"));
    close();
}

TEST_F(RememberingWindow, BeginsNewTasksWithWhatTheAgentKept) {
    open();
    ASSERT_TRUE(until_ready());
    // The first reply is a tool call and the second is the "Bread." that say queues, so this one
    // prompt uses up both.
    model.add({.calls = {{"memory_manage", R"({"action":"add","content":"Milk is sold out"})"}}});
    say("what do I need?", "Bread.");
    open_new_task(*app);
    ASSERT_TRUE(until([&] {
        return current_thread(*app) && shown().fresh && shown().connection->memories().contains("sold out");
    }));
    close();
}

TEST(MemoryList, FindsAllWordsInOneScope) {
    using background::MemoryRecord;
    // An empty project makes a global record. Id 2 is switched off.
    auto record = [](int64_t id, std::string project, std::string content, int64_t created) {
        return MemoryRecord{.id = id,
                            .scope = project.empty() ? "global" : "project",
                            .project_path = std::move(project),
                            .category = "note",
                            .content = std::move(content),
                            .tags = "Küche",
                            .enabled = id != 2,
                            .created_ms = created};
    };
    const std::vector<MemoryRecord> all{record(1, "/garden", "Bakes ÄPFEL", 5),
                                        record(2, "/garden/", "Äpfel", 9), record(3, "", "äpfel", 1),
                                        record(4, "/other", "äpfel", 1)};
    auto ids = [&](MemoryScope scope, std::string_view query) {
        std::string found;
        for (const MemoryRecord& memory : filter_memories(all, scope, "/garden", query))
            found += std::to_string(memory.id);
        return found;
    };
    // Both words must match, in whatever field: "küche" is in the tags, "äpfel" in the content,
    // where case is ignored beyond ASCII too. "/garden/" counts as "/garden", the record that is
    // off stays in, and 2, created at 9, comes before 1, created at 5.
    EXPECT_EQ(ids(MemoryScope::ThisProject, "  küche  äpfel "), "21");
    EXPECT_EQ(ids(MemoryScope::ThisProject, "äpfel bakes"), "1");
    EXPECT_EQ(ids(MemoryScope::AllProjects, ""), "3");
    // The category is searched as well: all four records have "note", but just 4 belongs to
    // another project.
    EXPECT_EQ(ids(MemoryScope::OtherProjects, "note"), "4");
}

}  // namespace
}  // namespace zelk::app
