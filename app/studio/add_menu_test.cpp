/*
 * Checks how documents are recognised, which ones count as recent, and the menu as a whole. The
 * first two tests work on real files in a temporary folder. The last drives a window through
 * creating, typing, reopening and a failed save, and each of its steps builds on the files and the
 * panel left by the one before.
 */
#include "app/studio/add_menu.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "app/panel/panel.h"
#include "app/studio/documents.h"
#include "app/window/window_test.h"
#include "base/files/path.h"

namespace zelk::app {
namespace {

// The kind must match whatever the case of the name. Where the ending alone doesn't settle it, as
// with json and db, the first bytes do.
TEST(DocumentKind, GoesByNameAndFirstBytes) {
    test::TempFolder home;
    struct Case {
        std::string_view name, bytes;
        std::optional<DocumentKind> kind;
    };
    for (const Case& c : {
             Case{"plan.ZELKBOARD.JSON", "", DocumentKind::board},
             Case{".zelkboard", "", DocumentKind::board},
             Case{"archive.tar.CSV", "", DocumentKind::sheet},
             Case{"list.json", "\xef\xbb\xbf\n [ {", DocumentKind::data},
             Case{"numbers.json", "[1]", {}},
             Case{"a.db", {"SQLite format 3\0", 16}, DocumentKind::data},
             Case{"b.db", "SQLite format 3", {}},
             Case{".csv", "", {}},
             Case{"notes.", "", {}},
             Case{"Part.STL", "", DocumentKind::model},
         }) {
        home.write(std::string(c.name), std::string(c.bytes));
        EXPECT_EQ(document_kind(home / std::string(c.name)), c.kind) << c.name;
    }
    EXPECT_EQ(document_kind("/a/.."), std::nullopt);
}

TEST(RecentDocuments, AreTheNewestOfTheProject) {
    test::TempFolder home;
    // Falls by one for each file, so names further down the list are newer.
    int age = 100;
    for (const char* name :
         {"old.csv", "notes.md", "sub/notes.md", "sub/board.zelkboard.json", "a/b/c/d/deep.csv",
          "a/b/c/d/e/too-deep.csv", "node_modules/x.csv", ".hidden/x.csv", "1.csv", "2.csv", "3.csv"}) {
        home.write(name, "");
        // Set by hand, since files written this quickly could end up with the same time.
        const timespec times[2] = {{1'000'000'000 - age, 0}, {1'000'000'000 - age, 0}};
        --age;
        ASSERT_EQ(::utimensat(AT_FDCWD, (home / name).c_str(), times, 0), 0);
    }
    std::string found;
    for (const RecentDocument& each : recent_documents(home.path(), Cancel::never()))
        found.append(file_name(each.path)).append(" ");
    // Seven files qualify and old.csv, the oldest, falls to the limit of six. sub/notes.md is
    // missing because Markdown counts only at the top, and too-deep.csv because it lies five
    // folders down.
    EXPECT_EQ(found, "3.csv 2.csv 1.csv deep.csv board.zelkboard.json notes.md ");
}

TEST_F(MainWindowTest, TheMenuMakesAndOffersDocuments) {
    home.write("work/notes.md", "old");
    open();
    main.update([](MainWindow& in, Cx& cx) { toggle_panel(in, cx); });
    window->pass_time(std::chrono::milliseconds(300));
    ASSERT_TRUE(window->click("ib-rt-plus"));
    EXPECT_TRUE(sees("menu-rt-add-menu", "Open notes.md Choose a file"));
    // notes.md is already there, so the new document must take the next number.
    ASSERT_TRUE(window->click("st-new2"));
    EXPECT_TRUE(sees("st-name", "notes-2.md"));
    ASSERT_TRUE(window->wait_for([&] { return window->find("tx-source") != nullptr; }));
    window->type("New");  // it is empty: one writes at once
    window->pass_time(std::chrono::milliseconds(500));
    EXPECT_TRUE(window->wait_for([&] { return home.read("work/notes-2.md") == "New"; }));
    ASSERT_TRUE(window->click("ib-rt-plus"));
    // notes-2.md was written last and therefore moves ahead of notes.md.
    ASSERT_TRUE(sees("menu-rt-add-menu", "Open notes-2.md notes.md Choose a file"));
    // The answer has to be ready before the click that asks for a file.
    application->answer_next_question({home / "work/notes.md"});
    window->pass_time(std::chrono::milliseconds(300));
    ASSERT_TRUE(window->click("st-pick"));
    EXPECT_TRUE(sees("tx-read-pane", "old"));
    // Takes away the right to write in the folder, so creating the file fails with an error other
    // than a taken name.
    ASSERT_EQ(::chmod((home / "work").c_str(), 0500), 0);
    if (::geteuid() == 0) return;  // may write everywhere
    ASSERT_TRUE(window->click("ib-rt-plus"));
    ASSERT_TRUE(window->click("st-new3"));
    EXPECT_TRUE(sees("notice", "Could not save: "));
}

}  // namespace
}  // namespace zelk::app
