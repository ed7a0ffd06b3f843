/*
 * Checks folio storage, the readers of folio content, and the folios tab as a person sees it. The
 * store tests write through save_folio and save_edited_folio and read everything back with
 * list_folios, so they see what lasts and not what a call claims. The window tests queue the
 * model's answers first, then click and type, and wait for shown text before they look at the
 * store. Within a test, versions and ids build on the steps before, so one more save early on
 * shifts the numbers expected further down.
 */
#include <algorithm>

#include "app/folios/folios_tab.h"
#include "app/panel/panel.h"
#include "app/window/window_test.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "tests/prepared_home.h"

namespace zelk::app {
namespace {

// The store is found through HOME, at .zelk/folios/<task>, which the files written by hand below
// rely on.
class FolioStore : public testing::Test {
protected:
    // Gives "id version", or the error's name, so one comparison covers both. The kind is passed
    // as " HTML " on purpose: the first test expects it back as "html".
    std::string save(std::string_view id, std::string_view title, std::string_view content = "") {
        const auto saved = save_folio("t-1", id, title, " HTML ", content);
        return saved ? saved->id + " " + std::to_string(saved->version) : std::string(saved.error().name);
    }
    // Stands before the variables, because members are made in this order and HOME is set from its
    // path.
    test::TempFolder home;
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state_variable{"ZELK_HOME", nullptr};
};

// An empty id looks for the same title, and a given id is cut down to its plain form first.
// "Release: notes" gives the same plain form as "Release notes!" but is another title, so it gets
// "-2" and replaces nothing. The id "Release Notes" does find release-notes, which then takes the
// new title as version 3.
TEST_F(FolioStore, ANewFolioReplacesOnlyOneOfItsTitle) {
    EXPECT_EQ(save("", "Release notes!", "a"), "release-notes 1");
    EXPECT_EQ(save("", "Release notes!"), "release-notes 2");
    EXPECT_EQ(save("", "Release: notes"), "release-notes-2 1");
    EXPECT_EQ(save("Release Notes", "Renamed"), "release-notes 3");
    // Titles with nothing usable for an id fall back to "folio" and "folio-2"; the title still
    // finds the right one again.
    for (std::string_view title : {"計画", "予算"}) save("", title);
    EXPECT_EQ(save("", "予算"), "folio-2 2");
    EXPECT_EQ(save("計画", "計画"), "folio 2");
    // Ids end at 48 characters, suffix included: 46 letters and "-2" for the second title, whose
    // first 48 letters are the same.
    const std::string longer(60, 'a');
    EXPECT_EQ(save("", longer), std::string(48, 'a') + " 1");
    EXPECT_EQ(save("", longer + "b"), std::string(46, 'a') + "-2 1");

    // Six folios were saved above. The file with a version in quotes and no title still counts as
    // the seventh, with default title and kind; the one whose id is a number is left out.
    home.write(".zelk/folios/t-1/by-hand.json", R"({"id":"x","version":"3"})");
    home.write(".zelk/folios/t-1/broken.json", R"({"id":7})");
    const std::vector<Folio> all = list_folios("t-1");
    ASSERT_EQ(all.size(), 7U);
    EXPECT_EQ(all.back().title + all.back().kind, "Untitledmarkdown");
    EXPECT_EQ(all[0].kind, "html");
    // The id is brought to its plain form here too, so this removes release-notes, although its
    // title is "Renamed" by now.
    delete_folio("t-1", "Release notes");
    EXPECT_EQ(list_folios("t-1").size(), 6U);
    EXPECT_TRUE(list_folios("t-2").empty());
}

TEST_F(FolioStore, WhatAPersonMadeOfAFolioStays) {
    // Takes the folio fresh from the store each time, so the edit is based on the current version.
    auto edit = [&](std::string_view text) {
        for (Folio& folio : list_folios("t-1"))
            if (folio.id == "plan") {
                folio.content = text;
                (void)save_edited_folio("t-1", folio);
            }
    };
    auto texts = [&] {
        std::vector<std::string> all;
        for (const Folio& folio : list_folios("t-1")) all.push_back(folio.title + ": " + folio.content);
        std::ranges::sort(all);
        return join(all, ", ");
    };
    // Version 1 is the agent's, 2 the person's, 3 and 4 the agent's again. Only the step from 2 to
    // 3 leaves a copy, named after the version it keeps; replacing "b" with "c" leaves none.
    save("plan", "Plan", "a");
    edit("mine");
    copy_folios("t-1", "t-2");
    save("plan", "Plan", "b");
    save("plan", "Plan", "c");
    EXPECT_EQ(texts(), "Plan (v2): mine, Plan: c");
    // Takes the title that the next copy would get: the edit is version 5, so its copy has to move
    // on to "Plan (v6)".
    save("", "Plan (v5)", "d");
    edit("mine, too");
    save("plan", "Plan", "e");
    // Saving the very text that the person wrote loses nothing, so no copy is made.
    edit("same");
    save("plan", "Plan", "same");
    EXPECT_EQ(texts(), "Plan (v2): mine, Plan (v5): d, Plan (v6): mine, too, Plan: same");
    // This edit is version 9. Twelve saves bring the new folio past that number, so a mark that
    // outlived the deletion would show up as a fifth folio.
    edit("let go");
    delete_folio("t-1", "plan");
    for (int i = 0; i < 12; ++i) save("plan", "Plan", std::to_string(i));
    EXPECT_EQ(list_folios("t-1").size(), 4U) << "an old edit isn't one of the new folio";
    EXPECT_TRUE(save_folio("t-2", "plan", "Plan", "html", "b")->kept) << "a copied task knows it, too";
}

// An exported file may be written over only while it is known to be the export's own. The "../" in
// the id must not lead out of the folder either.
TEST_F(FolioStore, AFileThatAPersonWentOnWithIsNotReplaced) {
    const auto save_as_file = [&](std::string text) {
        const auto path = export_folio(
            {.id = "../plan", .title = "Plan", .kind = "markdown", .content = text}, home / "work");
        return path ? std::string(file_name(*path)) : std::string(path.error().name);
    };
    EXPECT_EQ(save_as_file("one"), "plan.md");
    // Where the mark is lost, "two" already went to plan-2.md, and "three" must then pass over
    // both files to plan-3.md.
    const bool keeps_marks = save_as_file("two") == "plan.md";  // not every file system does
    home.write("work/.zelk-folios/plan.md", "mine");
    EXPECT_EQ(save_as_file("three"), keeps_marks ? "plan-2.md" : "plan-3.md");
    EXPECT_EQ(home.read("work/.zelk-folios/plan.md"), "mine");
}

// A policy in a meta tag doesn't govern what comes before it in the page, so the start of the page
// is compared exactly instead of searched.
TEST_F(FolioStore, ThePolicyStandsBeforeAllThatCouldRun) {
    constexpr std::string_view kPolicy = "<meta http-equiv=\"Content-Security-Policy\"";
    struct Case {
        std::string_view content, before;
    };
    // A doctype may stay in front, but later html and head tags must not draw the policy behind a
    // script. Without a doctype it comes first of all, and a mere fragment gets a whole page
    // around it.
    for (const Case& c : {Case{" <!DOCTYPE html><script>x</script><HTML><head>", " <!DOCTYPE html>"},
                          Case{"<script>x</script><html>", ""},
                          Case{"<p>2 < 3",
                               "<!doctype html><html><head>"
                               "<meta charset=\"utf-8\">"}})
        EXPECT_TRUE(
            folio_preview_page({.id = "a", .title = "<b>", .kind = "html", .content = std::string(c.content)})
                .starts_with(std::string(c.before).append(kPolicy)))
            << c.content;
    const std::string deck =
        folio_preview_page({.id = "a", .title = "T", .kind = "presentation", .content = "# A\n---\n# B"});
    EXPECT_TRUE(deck.contains("<h1>B</h1>") && deck.contains(kPolicy));
}

TEST(FolioContent, ReadsTablesChartsAndSlides) {
    struct Case {
        std::string_view text, cells;
    };
    // Columns are the keys of all objects in the order they are met; the 7 is no row, and null or
    // a lacking key is an empty cell. In the quoted cell, commas, doubled quotes and line breaks
    // are text. A tab in the first line makes commas plain text, and JSON that doesn't parse is
    // read as separated text.
    for (const Case& c : {Case{R"([{"a":1,"b":"x"},7,{"b":null,"c":[1,2]}])", "a|b|c\n1|x|\n||[1,2]\n"},
                          Case{"name,note\r\nAnn,\"Hello, \"\"you\"\"\nthere\"\r,\n",
                               "name|note\nAnn|Hello, \"you\"\nthere\n"},
                          Case{"a\tb,c\n1\t2", "a|b,c\n1|2\n"}, Case{"[1,2", "[1|2\n"}, Case{"", "\n"}}) {
        const FolioTable table = parse_folio_table(c.text);
        auto joined = [](const std::vector<std::string>& row) {
            std::string all;
            for (size_t i = 0; i < row.size(); ++i) all.append(i ? "|" : "").append(row[i]);
            return all + "\n";
        };
        std::string all = joined(table.headers);
        for (const auto& row : table.rows) all += joined(row);
        EXPECT_EQ(all, c.cells);
    }
    // Without a limit on columns, 20,000 rows with a key each would make a grid of 400 million
    // cells.
    std::string wide = "[";  // each row has a column of its own
    for (int i = 0; i < 20'000; ++i) wide += "{\"k" + std::to_string(i) + "\":1},";
    EXPECT_EQ(parse_folio_table(wide + "{}]").headers.size(), 256U);
    auto points = [](std::string_view text) {
        std::string all;
        for (const ChartPoint& point : parse_folio_chart(text))
            all += point.label + "=" + std::to_string(static_cast<int>(point.value)) + " ";
        return all;
    };
    // Entries without a number are dropped, not drawn as zero; so are the heading line and the row
    // "a,b,3" below.
    EXPECT_EQ(points(R"([{"label":"Q1","value":10},{"name":"Q2","y":12},{"label":"Q3"}])"), "Q1=10 Q2=12 ");
    EXPECT_EQ(points(R"({"data":[{"label":"A","value":-3}]})"), "A=-3 ");
    EXPECT_EQ(points("Quarter,Revenue\n\"North\", 5\nSouth,1e3\nEast\na,b,3"), "North=5 South=1000 ");
    // A separator at the end makes no empty slide, yet a text of nothing but a separator still
    // gives one slide.
    EXPECT_EQ(split_folio_slides("Intro\n---\nBody\n---\n"), (std::vector<std::string>{"Intro", "Body"}));
    EXPECT_EQ(split_folio_slides("\n---"), (std::vector<std::string>{"---"}));
}

TEST_F(MainWindowTest, TablesAndNamedOfficeFilesShowInTheirPreview) {
    home.write("work/plan.docx", *read_file("app/office/samples/letter.docx", 1 << 20));
    connect_provider();
    open();
    // Folios belong to a task, so its id must be there before any can be saved.
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    const std::string task = main->app.current_thread_id;
    (void)save_folio(task, "", "Prices", "table", "item,price\nlamp,30\nTotal,=30");
    // The saves go straight to the store, so the list is read again before the folio is opened.
    auto show = [&](const std::string& id) {
        main.update([&](MainWindow& in, Cx& cx) {
            refresh_folios(in, cx, {});
            open_folio(in, cx, id);
        });
    };
    show("prices");
    // The size 3 × 2 counts the heading row, and a formula shows as it was written.
    ASSERT_TRUE(sees("fl-body", "A1 item 3 × 2 A B 1 item price 2 lamp 30 3 Total =30 Prices"));
    window->pass_time(std::chrono::milliseconds(300));
    // Cells are counted from zero with the heading as row 0, so 1-1 is B2.
    ASSERT_TRUE(window->click("folio-sheet-prices-cell-1-1"));
    EXPECT_TRUE(sees("fl-body", "B2 30 3 × 2"));
    (void)save_folio(task, "", "Plan", "markdown", " plan.docx\n");
    show("plan");
    EXPECT_TRUE(sees("fl-body", "Letter Part one"));
    (void)save_folio(task, "", "Missing", "markdown", "missing.docx");
    show("missing");
    EXPECT_TRUE(sees("fl-body", "missing.docx"));
}

TEST_F(MainWindowTest, AFolioOfTheAgentShowsAndIsEdited) {
    home.write("work/a.txt", "");
    connect_provider();
    test::choose_mode("full-access");
    model.add(
        {.calls = {
             {"folio",
              R"({"action":"create","title":"Plan","kind":"markdown","content":"# The plan\n\nTo begin."})"}}});
    model.add({.text = "There is a plan."});
    open();
    say("make a plan");
    ASSERT_TRUE(sees("fl-body", "The plan To begin."));
    ASSERT_TRUE(sees("transcript", "There is a plan."));
    window->pass_time(std::chrono::milliseconds(300));
    ASSERT_TRUE(window->click("ib-fl-edit"));
    EXPECT_TRUE(sees("fl-editor", "Editing Plan (v1)"));
    window->key("ctrl-a");
    window->type("Another one");
    ASSERT_TRUE(window->click("fl-save-edit"));
    EXPECT_TRUE(sees("fl-body", "Another one"));
    // An edit is a version of its own, so 1 becomes 2.
    EXPECT_EQ(list_folios(main->app.current_thread_id).at(0).version, 2U);
    ASSERT_TRUE(window->click("ib-fl-save"));
    EXPECT_TRUE(sees("st-frame", "Another one"));
    EXPECT_EQ(home.read("work/.zelk-folios/plan.md"), "Another one");
    // Saving as a file led the panel to that file, so the folios have to be brought back before
    // the next click.
    main.update([](MainWindow& in, Cx& cx) { show_panel_tab(in, cx, {"folios", {}}); });
    ASSERT_TRUE(window->click("ib-fl-del"));
    EXPECT_TRUE(sees("fl-empty", "No folios yet"));
    ASSERT_TRUE(window->click("fl-new-empty"));
    EXPECT_TRUE(sees("fl-body", "Write specs"));
    // What is typed stays while the agent writes the same one, and so do both in the end.
    ASSERT_TRUE(window->click("ib-fl-edit"));
    window->key("ctrl-a");
    window->type("Mine");
    const std::string task = main->app.current_thread_id;
    (void)save_folio(task, "notes", "Notes", "markdown", "The agent's");
    main.update([](MainWindow& in, Cx& cx) {
        in.app.panel_wish = {"folios", "notes"};
        cx.notify();
    });
    EXPECT_TRUE(sees("fl-editor", "Editing Notes (v2)"));
    ASSERT_TRUE(window->click("fl-save-edit"));
    EXPECT_TRUE(sees("fl-body", "Mine"));
    // The edit began before the agent's save, so it becomes a folio of its own, notes-v3, beside
    // the agent's notes.
    EXPECT_EQ(list_folios(task).size(), 2U);
    // Nor does it come into another one when the agent deletes what is being edited.
    ASSERT_TRUE(window->click("ib-fl-edit"));
    window->type("Still ");
    delete_folio(task, "notes-v3");
    main.update([](MainWindow& in, Cx& cx) {
        in.app.panel_wish = {"folios", {}};
        cx.notify();
    });
    // The window must know of the deletion before the edit is saved, or the case isn't tested.
    EXPECT_TRUE(window->wait_for([&] { return main->memory.of<FoliosMemory>().list.size() == 1; }));
    ASSERT_TRUE(window->click("fl-save-edit"));
    EXPECT_TRUE(sees("fl-body", "Still Mine"));
    EXPECT_EQ(list_folios(task).size(), 2U);
    // The agent's next version doesn't take the place of a person's, and the agent hears of it.
    model.add(
        {.calls = {{"folio", R"({"action":"update","id":"notes-v3","title":"Notes","content":"New"})"}}});
    model.add({.text = "It is new."});
    main.update([](MainWindow& in, Cx&) { in.app.focus_composer = true; });
    say("write it anew");
    ASSERT_TRUE(sees("transcript", "It is new."));
    EXPECT_EQ(model.requests().back().results,
              std::vector<std::string>{"Folio 'Notes' saved (id: notes-v3). The user had edited it. Their "
                                       "version is kept as 'Notes (v4)' (id: notes-v4)."});
    EXPECT_EQ(list_folios(task).size(), 3U);
    // Whoever looks at another folio, or goes to another task, doesn't lose what they were writing.
    auto write = [&](std::string_view text) {
        // The button may not be there yet while the folio is still being read, so the click is
        // tried again.
        ASSERT_TRUE(window->wait_for([&] { return window->click("ib-fl-edit"); }));
        ASSERT_TRUE(sees("fl-editor", "Editing"));
        window->key("ctrl-a");
        window->type(text);
    };
    // Looks for the text in the store under the first task's id, which also works once the window
    // shows another task.
    auto is_kept = [&](std::string_view text) {
        return window->wait_for([&] {
            const auto all = list_folios(task);
            return std::ranges::find(all, text, &Folio::content) != all.end();
        });
    };
    write("Before another one");
    ASSERT_TRUE(window->click("fl-tab/notes"));
    EXPECT_TRUE(is_kept("Before another one"));
    write("Before a look at it");
    ASSERT_TRUE(window->click("ib-fl-edit"));
    EXPECT_TRUE(is_kept("Before a look at it"));
    write("Before another task");
    // Another task has its own.
    window->key("ctrl-n");
    EXPECT_TRUE(sees("fl-empty", "No folios yet"));
    EXPECT_TRUE(is_kept("Before another task"));
}

}  // namespace
}  // namespace zelk::app
