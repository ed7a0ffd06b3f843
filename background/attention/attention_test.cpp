/*
 * Checks the attention store, mostly through run_attention_action with JSON in and JSON out, and
 * directly on Attention where a plain value is easier to compare. Each test has its own fixture
 * and so its own folder, which is why ids start at 1 again. Within a test the steps build on each
 * other, so the expected ids, order and texts depend on what ran before.
 */
#include "background/attention/attention.h"

#include <gtest/gtest.h>

#include "background/attention/attention_tool.h"
#include "base/sync/deadline.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

// The folder is declared before the store, which needs its path to be made and, by the reverse
// order of destruction, is gone before it.
class AttentionTest : public testing::Test {
protected:
    std::string call(const std::string& input) {
        const auto document = json::Document::parse(input);
        return run_attention_action(attention, document->root());
    }
    test::TempFolder home;
    TestClock clock{1'000};
    Attention attention{home.path()};
};

// By the time of the listing c is in progress, a is to do and b is done, hence "cab".
TEST_F(AttentionTest, KeepsTasksByWhatIsDueFirst) {
    for (const char* task : {R"("a","priority":" URGENT ")", R"("b","priority":"critical")", R"("c")"}) {
        clock.advance(1);
        (void)call(R"({"action":"add_task","title":)" + std::string(task) + "}");
    }
    // The id goes in as text and comes back as a number.
    EXPECT_EQ(call(R"({"action":"toggle_task","id":"2"})"), R"({"ok":true,"id":2,"status":"done"})");
    EXPECT_EQ(*attention.step_task(3), "in_progress");
    const auto tasks = *attention.tasks();
    ASSERT_EQ(tasks.size(), 3u);
    EXPECT_EQ(tasks[0].title + tasks[1].title + tasks[2].title, "cab");
    EXPECT_EQ(tasks[1].priority, "urgent");
    // "critical" is none of the known priorities and is stored as medium.
    EXPECT_EQ(tasks[2].priority, "medium");

    // A change is made whole or not at all.
    EXPECT_EQ(call(R"({"action":"update_task","id":1,"title":" ","status":"done"})"),
              R"({"ok":false,"error":"Task title cannot be empty"})");
    EXPECT_EQ(call(R"({"action":"update_task","id":9,"status":"done"})"),
              R"({"ok":false,"error":"Query returned no rows"})");
    // Finding b's title right behind this prefix shows that b is the first task listed for
    // "Completed", which is read as done.
    EXPECT_EQ(call(R"({"action":"list_tasks","status":"Completed"})").find(R"("title":"b")"),
              std::string(R"({"ok":true,"tasks":[{"id":2,)").size());
    EXPECT_EQ(call(R"({"action":"delete_task","id":7.5})"),
              R"({"ok":false,"error":"Missing or invalid task id"})");
    EXPECT_EQ(call(R"({"action":" Drop "})"), R"({"ok":false,"error":"Unknown attention action: drop"})");
}

TEST_F(AttentionTest, KeepsTablesWithWhateverCellsModelsGive) {
    EXPECT_EQ(
        call(R"({"action":"create_db","name":"Plan","columns":["  Name ",3,"","Owner"],"view_mode":"x"})"),
        R"({"ok":true,"db":{"id":1,"name":"Plan","columns":["Name","Owner"],"view_mode":"table","rows":[]}})");
    EXPECT_EQ(call(R"({"action":"add_row","db_id":1,"cells":[1,null,"x"]})"),
              R"({"ok":true,"row":{"id":1,"db_id":1,"cells":["1","null","x"],"status":"Todo"}})");
    EXPECT_EQ(call(R"({"action":"add_row","db_id":99})"), R"({"ok":false,"error":"Database 99 not found"})");
    // An empty list is a change too: it clears the cells.
    EXPECT_EQ(call(R"({"action":"update_row","id":1,"cells":[]})"), R"({"ok":true,"id":1})");
    EXPECT_TRUE(attention.rows(1)->at(0).cells.empty());
    EXPECT_TRUE(call("[]").starts_with(R"({"ok":true,"tasks_total":0,)"));
}

// The first save finds the text it began from and replaces it; the second finds the agent's, which
// moves to page 2.
TEST_F(AttentionTest, LosesNoTextOfAPageThatTwoWrite) {
    ASSERT_TRUE(attention.add_page({.title = "Plan", .icon = {}, .content_md = "old"}));
    EXPECT_EQ(*attention.save_written_page(1, {.title = "Plan", .content_md = "mine"}, "old"), 1);
    EXPECT_EQ(attention.pages()->size(), 1u);
    (void)call(R"({"action":"update_page","id":1,"content_md":"the agent's"})");
    EXPECT_EQ(*attention.save_written_page(1, {.title = "Plan", .content_md = "mine, too"}, "mine"), 1);
    // Page 9 doesn't exist, so the text becomes a new page, the third.
    EXPECT_EQ(*attention.save_written_page(9, {.title = "Gone", .content_md = "kept"}, ""), 3);
    std::string all;
    const auto pages = *attention.pages();
    for (const AttentionPage& page : pages) all += page.title + ": " + page.content_md + "\n";
    for (const char* kept : {"Plan: mine, too\n", "Plan (2): the agent's\n", "Gone: kept\n"})
        EXPECT_TRUE(all.contains(kept)) << all;
}

}  // namespace
}  // namespace zelk::background
