/*
 * Tests the table helpers on plain rows, and the page by clicks and keys in a window with a real
 * database behind it. Changes and readings end off the UI thread, so most steps wait until their
 * result shows before the next one begins. Ids such as "attn-task-1" count on a fresh database,
 * whose records are numbered from 1.
 */
#include "app/attention/attention_page.h"

#include <gtest/gtest.h>

#include "app/state/backstage.h"
#include "app/window/window_test.h"

namespace zelk::app {
namespace {

TEST(TableRows, AreFilteredSortedAndCopied) {
    std::vector<background::AttentionRow> rows{
        {.id = 1, .cells = {"Apple", "Ann"}, .status = "todo"},
        {.id = 2, .cells = {"banana, \"ripe\"", "Anne"}, .status = "DONE"},
        {.id = 3, .status = "todo"}};
    using Test = TableFilter::Test;
    // `shown` holds positions in `rows`, not ids: 0 is the row with id 1.
    struct Case {
        TableQuery query;
        std::vector<size_t> shown;
    };
    // "AP" finds "Apple", so case doesn't count. `is` wants the whole cell: "ann" leaves "Anne"
    // out, and both rows come back only with `match_any`. Sorted downwards, the row without cells
    // is last; a column 9 that no row has leaves the order alone.
    for (const Case& c :
         {Case{{}, {0, 1, 2}}, Case{{.filters = {{Test::contains, "AP", 0}, {Test::is, "ann", 1}}}, {0}},
          Case{{.filters = {{Test::is, "anne", 1}, {Test::is, "ann", 1}}, .match_any = true}, {0, 1}},
          Case{{.filters = {{Test::contains, "done", 7}}}, {1}},  // the status counts, too
          Case{{.filters = {{Test::not_empty, "", 1}}}, {0, 1}},
          Case{{.sort_column = 0, .descending = true}, {1, 0, 2}}, Case{{.sort_column = 9}, {0, 1, 2}}})
        EXPECT_EQ(visible_rows(rows, c.query), c.shown);
    // The cell with a comma and quotes is put in quotes and its own quotes are doubled. The row
    // without cells still gets an empty field for each column, so the status stays in its place.
    EXPECT_EQ(rows_as_csv({"Item", "Owner"}, "Status", rows, {1, 2}),
              "Item,Owner,Status\n\"banana, \"\"ripe\"\"\",Anne,DONE\n,,todo");
    // The spaces go, the empty cell in the middle stays, and the fourth one is dropped because
    // there are three columns.
    EXPECT_EQ(cells_from_text(" a || c | d", 3), (std::vector<std::string>{"a", "", "c"}));
}

// No engine runs here.
class AttentionPageTest : public MainWindowTest {
protected:
    AttentionPageTest() { open(); }
    void type_into(const ui::Entity<ui::TextInput>& input, std::string_view text) {
        window->focus(input->focus);
        window->type(text);
        window->key("enter");
    }
    AttentionMemory& memory() { return main.cell().value.memory.of<AttentionMemory>(); }

    // Members are set up before the constructor's body runs, so the variable is in place when
    // open() makes the window.
    test::TempEnvironment program{"ZELK_BIN", "/bin/false"};
};

TEST_F(AttentionPageTest, TasksGoFromTheListToTheHistory) {
    ASSERT_TRUE(window->click("nav-attention"));
    ASSERT_TRUE(sees("attention", "Enjoy the present :)"));
    type_into(memory().new_task, " water the plants ");
    ASSERT_TRUE(sees("attention", "1 thing needs your attention"));
    EXPECT_TRUE(sees("attn-task-1", "water the plants"));
    // The step takes the task from up next to in progress, and the check completes it. With no
    // open task left, the heading changes and the task is found in the history.
    ASSERT_TRUE(window->click("attn-step-1"));
    ASSERT_TRUE(sees("attention", "In progress"));
    ASSERT_TRUE(window->click("attn-check-1"));
    ASSERT_TRUE(sees("attention", "Nothing needs your attention"));
    ASSERT_TRUE(window->click("attn-tab-history"));
    EXPECT_TRUE(sees("attn-task-1", "water the plants"));
}

TEST_F(AttentionPageTest, PagesAreWrittenAndTablesFilled) {
    ASSERT_TRUE(window->click("nav-attention"));
    ASSERT_TRUE(window->click("attn-tab-pages"));
    ASSERT_TRUE(window->wait_for([&] { return window->find("attn-empty-new-page") != nullptr; }));
    ASSERT_TRUE(window->click("attn-empty-new-page"));
    ASSERT_TRUE(window->wait_for([&] { return window->find("attn-save-page") != nullptr; }));
    // Nothing is focused by the test: a new page starts in its title, and Enter there leads on to
    // the body, where the next text goes.
    window->type("Plan");
    window->key("enter");
    window->type("# First\n\n**Then**");
    EXPECT_EQ(memory().page_body->text(), "# First\n\n**Then**") << "by Enter as anywhere";
    ASSERT_TRUE(window->click("attn-save-page"));
    ASSERT_TRUE(sees("attn-page-reader", "First"));
    // Who looks elsewhere meanwhile finds there what was written.
    for (auto [elsewhere, kept] : {std::pair{"attn-page-1", "More."}, {"attn-tab-now", "More. More."}}) {
        // Each round writes once more, so the second has to find both. The first leaves the editor
        // through the page's entry in the list, the second through another tab.
        ASSERT_TRUE(window->click("attn-edit-page"));
        window->type("More. ");
        ASSERT_TRUE(window->click(elsewhere));
        ASSERT_TRUE(window->click("attn-tab-pages"));
        EXPECT_TRUE(window->text_of("attn-page-reader").contains(kept)) << "it shows before it is kept";
    }
    EXPECT_TRUE(sees("attn-page-1", "Plan"));

    ASSERT_TRUE(window->click("attn-tab-tables"));
    ASSERT_TRUE(sees("attention", "No tables yet"));
    type_into(memory().new_table, "Garden");
    ASSERT_TRUE(window->wait_for([&] { return memory().selected_table == 1; }));
    for (const char* row : {"Roses | Ann", "Apples | Bob | ripe"}) {
        const size_t before = memory().rows.size();
        type_into(memory().new_row, row);
        // The next row waits for this one, so Roses surely gets id 1 and Apples id 2, which the
        // card clicked below relies on.
        ASSERT_TRUE(window->wait_for([&] { return memory().rows.size() == before + 1; }));
    }
    ASSERT_TRUE(window->click("attn-col-sort-0"));
    EXPECT_TRUE(sees("attention", "Item ↑"));
    ASSERT_TRUE(window->click("attn-tbl-export"));
    // The export follows the order on the screen: Apples come first although they were added
    // second. Roses have no third cell, which leaves an empty field.
    EXPECT_EQ(application->clipboard_text(),
              "Item,Owner,Notes,Status\nApples,Bob,ripe,todo\nRoses,Ann,,todo");
    ASSERT_TRUE(window->click("attn-tv-board"));
    ASSERT_TRUE(sees("attn-board", "Roses"));
    ASSERT_TRUE(window->click("attn-card-1"));
    // Sorting doesn't touch `rows`, so Roses are still at 0 there, though they are shown second.
    EXPECT_TRUE(window->wait_for([&] { return memory().rows[0].status == "in_progress"; }));

    // An agent writes what it likes as a status.
    auto& app = main.cell().value.app;
    ASSERT_TRUE(app.backstage->attention.add_row({.table_id = 1, .cells = {"Pears"}, .status = "Todo"}));
    ASSERT_TRUE(window->click("attn-tab-tables"));
    EXPECT_TRUE(sees("attn-board", "Pears"));
}

TEST_F(AttentionPageTest, WhatIsWrittenGoesToNoOtherPage) {
    auto& attention = main.cell().value.app.backstage->attention;
    ASSERT_TRUE(attention.add_page({.title = "Keep", .icon = {}, .content_md = "as it is"}));
    ASSERT_TRUE(attention.add_page({.title = "Plan", .icon = {}, .content_md = "old"}));
    ASSERT_TRUE(window->click("nav-attention"));
    ASSERT_TRUE(window->click("attn-tab-pages"));
    ASSERT_TRUE(window->wait_for([&] { return window->find("attn-page-2") != nullptr; }));
    ASSERT_TRUE(window->click("attn-page-2"));
    ASSERT_TRUE(window->wait_for([&] { return window->find("attn-edit-page") != nullptr; }));
    ASSERT_TRUE(window->click("attn-edit-page"));
    memory().page_body.cell().value.set_text("new");

    ASSERT_TRUE(attention.remove(background::Attention::Kind::page, 2));  // an agent tidies up
    // Stands for the news of an agent's change: the next frame sees that the count differs from
    // `heard` and reads again.
    ++main.cell().value.app.attention_changes;
    ui::redraw();
    ASSERT_TRUE(window->wait_for([&] { return memory().pages.size() == 1; }));
    ASSERT_TRUE(window->click("attn-save-page"));
    // Page 2 is gone, so saving makes a new page with id 3 from the text and leaves page 1 as it
    // was.
    ASSERT_TRUE(sees("attn-page-3", "Plan"));
    const auto pages = *attention.pages();
    ASSERT_EQ(pages.size(), 2u);
    for (const auto& page : pages) EXPECT_EQ(page.content_md, page.id == 1 ? "as it is" : "new");

    ASSERT_TRUE(window->click("attn-edit-page"));
    memory().page_body.cell().value.set_text("last words");
    // Nobody saves here. The database is asked right after quitting, so the text has to be written
    // by the time quit() returns.
    application->quit();
    EXPECT_EQ(attention.pages()->at(0).content_md, "last words");
}

}  // namespace
}  // namespace zelk::app
