/*
 * Drives the table view through a main window, by keys, pointer and menu, and judges it by the
 * status line, the clipboard and the saved file. The fixture opens a file and keeps the grid's
 * box; positions are relative to it, with 22 for the letters, 26 to a row and 32 for the row
 * numbers, so (150, 60) lies in B2 while columns are 72 wide. Loading, filtering and saving take
 * time, so tests let the window's time pass or wait for a result before they go on.
 */
#include "app/studio/tables/sheet_view.h"

#include <QImage>
#include <set>

#include "app/parts/main_window.h"
#include "app/studio/documents.h"
#include "app/window/window_test.h"
#include "ui/application.h"
#include "ui/paint/image_qt.h"

namespace zelk::app {
namespace {

using namespace std::chrono_literals;

class SheetViewTest : public MainWindowTest {
protected:
    // The table comes later than the call that opens it, hence the wait for its element. The
    // ASSERT inside update() leaves just the lambda, not the test.
    void show(const std::string& name, const std::string& content) {
        path = home.write("work/" + name, content);
        open();
        window->resize(1300, 800);
        main.update([&](MainWindow& in, Cx& cx) { ASSERT_TRUE(open_studio_document(in, cx, path)); });
        window->pass_time(400ms);
        ASSERT_TRUE(window->wait_for([&] { return window->find("sheet") != nullptr; }));
        // Kept for at(). A test that opens or closes the filter's bar has to take the box again,
        // as the bar moves the grid.
        if (const auto box = window->box_of("sheet-grid")) grid = *box;
    }
    ui::Point at(float x, float y) { return {grid.x + x, grid.y + y}; }
    void press(float x, float y, int clicks = 1, ui::Modifiers with = {}) {
        window->press(at(x, y), clicks, with);
        window->release(at(x, y));
    }
    std::string status() { return window->text_of("sheet-status"); }
    // Goes through ctrl-c, so the text has tabs between cells, line ends between rows and values
    // in place of formulas.
    std::string copied() {
        window->key("ctrl-c");
        return application->clipboard_text();
    }
    bool menu(std::string_view item) { return window->click("sh-more") && window->click(item); }
    // Lets 600 ms go by for the autosave, then waits for the file. EXPECT_EQ compares once more so
    // that a failure prints both texts.
    bool saved(const std::string& content) {
        window->pass_time(600ms);
        const bool there = window->wait_for([&] { return home.read(file) == content; });
        EXPECT_EQ(home.read(file), content);
        return there;
    }

    std::string path, file = "work/a.csv";
    ui::Box grid;
};

TEST_F(SheetViewTest, IsEditedByKeys) {
    show("a.csv", "name,price,sum\nbolt,2,=B2*10\n\"nut\",3,\n");
    press(150, 60);  // B2, below the header
    EXPECT_TRUE(status().starts_with("B2"));
    window->key("5");
    window->key("enter");
    // Enter moved the cursor down to B3. F2 opens that cell with its 3 kept, so the 1 makes 31,
    // while a plain key like the 5 above replaces what was there.
    window->key("f2");
    window->type("1");
    window->key("tab");
    EXPECT_TRUE(status().starts_with("C3"));
    window->key("enter");
    window->type("x");
    window->key("escape");
    EXPECT_TRUE(saved("name,price,sum\nbolt,5,=B2*10\nnut,31,\n"));

    window->key("up");
    EXPECT_TRUE(status().contains("Formula, saved as text"));
    EXPECT_EQ(copied(), "50");
    // The formula counts by its value: (5 + 50) / 2 = 27.5.
    window->key("shift-left");
    EXPECT_EQ(copied(), "5\t50");
    EXPECT_TRUE(status().starts_with("Sum 55, average 27.5, 2 numbers"));
    window->key("ctrl-x");
    EXPECT_TRUE(saved("name,price,sum\nbolt,,\nnut,31,\n"));
    // With three rows and three columns, D4 is the spare corner. Pasting two cells there makes a
    // fourth row of five cells; the shorter rows are written as they were.
    window->key("ctrl-end");
    EXPECT_TRUE(status().starts_with("D4"));
    window->key("ctrl-v");
    EXPECT_TRUE(saved("name,price,sum\nbolt,,\nnut,31,\n,,,5,50\n"));
    window->key("ctrl-z");
    window->key("ctrl-z");
    EXPECT_TRUE(saved("name,price,sum\nbolt,5,=B2*10\nnut,31,\n"));
    window->key("ctrl-shift-z");
    EXPECT_TRUE(saved("name,price,sum\nbolt,,\nnut,31,\n"));
}

TEST_F(SheetViewTest, ChangesWhatTheFilterShows) {
    show("a.csv", "name,price\na,4\nb,20\nc,3\nd,10\n");
    press(20, 60);
    window->key("ctrl-f");
    window->type("price>3");
    ASSERT_TRUE(window->wait_for([&] {
        window->pass_time(20ms);
        return window->text_of("sheet-filter").contains("3 of 4");
    }));
    grid = *window->box_of("sheet-grid");
    press(60, 110);  // the third of those that show
    EXPECT_TRUE(status().starts_with("A5"));
    // The selection spans b and d as they show. The hidden c between them has to stay untouched,
    // both when cells are cleared and when rows are deleted.
    window->key("shift-up");
    window->key("delete");
    EXPECT_TRUE(saved("name,price\na,4\n,20\nc,3\n,10\n"));
    EXPECT_TRUE(menu("m-dr"));
    EXPECT_TRUE(saved("name,price\na,4\nc,3\n"));
    window->key("ctrl-z");
    EXPECT_TRUE(saved("name,price\na,4\n,20\nc,3\n,10\n"));
    EXPECT_TRUE(window->click("sh-find"));
    EXPECT_EQ(window->find("sheet-filter"), nullptr);
    grid = *window->box_of("sheet-grid");

    press(150, 60);
    EXPECT_TRUE(menu("m-up"));
    EXPECT_TRUE(saved("name,price\nc,3\na,4\n,10\n,20\n"));
    // With the cursor in B2, the new column comes before the prices and the new row above row 2.
    EXPECT_TRUE(menu("m-cl"));
    EXPECT_TRUE(menu("m-ra"));
    EXPECT_TRUE(saved("name,,price\n,,\nc,,3\na,,4\n,,10\n,,20\n"));
}

// A row that was found is still under the eye where all of them show again.
TEST_F(SheetViewTest, TheFoundRowStays) {
    std::string rows = "n,v\n";
    // 50, 100 and so on up to 300 hold an x: 6 of the 299 rows below the titles. The first column
    // repeats the row's number in the file.
    for (int i = 2; i <= 300; ++i) rows += std::to_string(i) + (i % 50 == 0 ? ",x\n" : ",\n");
    show("a.csv", rows);
    EXPECT_TRUE(window->click("sh-find"));
    window->type("x");
    ASSERT_TRUE(window->wait_for([&] {
        window->pass_time(20ms);
        return window->text_of("sheet-filter").contains("6 of 299");
    }));
    grid = *window->box_of("sheet-grid");
    // The titles and the rows 50, 100 and 150 are drawn above this place, so it is row 200.
    press(60, 60 + 3 * 26);
    EXPECT_TRUE(status().starts_with("A200"));
    EXPECT_TRUE(window->click("sh-find"));
    grid = *window->box_of("sheet-grid");
    EXPECT_TRUE(status().starts_with("A200"));
    press(60, 60 + 4 * 26);  // the grid begins higher now
    EXPECT_TRUE(status().starts_with("A201"));
}

// What a filter finds while a cell is open waits: the word would land in another row.
TEST_F(SheetViewTest, AnOpenCellKeepsItsRow) {
    show("a.csv", "n,p\na,4\nb,20\nc,3\nd,10\n");
    EXPECT_TRUE(window->click("sh-find"));
    window->type("p>5");
    // `grid` is still the box from before the bar opened, hence the 32. The remaining 88 lies in
    // the third row drawn, which is b until the filter has run and would be d afterwards.
    press(60, 62 + 32 + 26);  // row "b" by now, below the filter's bar
    window->key("f2");
    // Longer than the pause after typing, so the filter's result falls due while the cell is open.
    window->pass_time(300ms);
    window->type("!");
    window->key("enter");
    EXPECT_TRUE(saved("n,p\na,4\nb!,20\nc,3\nd,10\n"));
}

TEST_F(SheetViewTest, IsSelectedByMouse) {
    show("a.csv", "1,2,3\n4,5,6\n7,8,9\n");
    // The corner above the row numbers selects the table without its spare row and column.
    press(10, 10);
    EXPECT_EQ(copied(), "1\t2\t3\n4\t5\t6\n7\t8\t9");
    press(10, 60);
    press(10, 90, 1, {.shift = true});
    EXPECT_EQ(copied(), "4\t5\t6\n7\t8\t9");
    press(60, 10);
    EXPECT_EQ(copied(), "1\n4\n7");
    window->press(at(40, 30));
    window->move(at(150, 60));
    window->release(at(150, 60));
    EXPECT_EQ(copied(), "1\t2\n4\t5");
    press(40, 30, 2);
    ASSERT_NE(window->find("sheet-editor"), nullptr);
    window->type("0");
    press(150, 60);  // writes it
    EXPECT_TRUE(saved("10,2,3\n4,5,6\n7,8,9\n"));
    // Held below the table, the pointer takes more and more of it.
    window->press(at(40, 30));
    window->move(at(40, 2000));
    window->pass_time(100ms);
    window->release(at(40, 2000));
    EXPECT_EQ(copied(), "10\n4\n7");
    // An input method writes into the cell, too.
    press(40, 30);
    // The first call is text still being composed, the second settles the é. No cell is open yet,
    // so the letters replace the 10.
    window->compose("e");
    window->compose("", "é");
    window->type("s");
    window->key("enter");
    EXPECT_TRUE(saved("és,2,3\n4,5,6\n7,8,9\n"));
    // The edge of a column.
    window->press(at(32 + 72, 10));
    // The first column becomes 100 wide, so x = 122, which lay in B before, is in A now.
    window->move(at(32 + 100, 10));
    window->release(at(32 + 100, 10));
    press(32 + 90, 30);
    EXPECT_TRUE(status().starts_with("A1"));
}

TEST_F(SheetViewTest, ANewSheetGrows) {
    show("a.csv", "\n");
    window->type("7\n");  // the keys are its own
    press(400, 300);      // beyond the spare row and column
    // The press moved nothing: the formula lands in A2, where the line end after the 7 had put the
    // cursor.
    window->type("=A1*6\n");
    press(150, 30);
    window->type("x");
    window->key("tab");
    EXPECT_TRUE(saved("7,x\n=A1*6\n"));
    window->key("ctrl-a");
    // The second row has one cell in the file, but is copied at the table's width of two.
    EXPECT_EQ(copied(), "7\tx\n42\t");
}

// What the agent writes waits while a cell is open, and doesn't land in it.
TEST_F(SheetViewTest, TheAgentWritesWhileACellIsOpen) {
    show("a.csv", "a,1\nb,2\n");
    press(50, 60);
    window->key("f2");
    // The new row goes above the open cell's. Taken in at once, it would put a where b is being
    // edited.
    home.write(file, "new,0\na,1\nb,2\n");
    window->pass_time(1s);
    window->type("!");
    EXPECT_TRUE(status().starts_with("A2"));
    window->key("escape");
    ASSERT_TRUE(window->wait_for([&] {
        window->pass_time(50ms);
        return status().starts_with("A3");  // the cursor went with its row
    }));
    EXPECT_EQ(copied(), "b");
    window->key("x");
    window->key("enter");
    EXPECT_TRUE(saved("new,0\na,1\nx,2\n"));
    window->key("ctrl-z");
    window->key("ctrl-z");  // what the agent did is a step, too
    EXPECT_TRUE(saved("a,1\nb,2\n"));
}

TEST_F(SheetViewTest, ShowsWhatFollowsAnEmptyRow) {
    show("a.json", R"([{"n": ""}, {"n": 5}])");
    const QImage picture = window->picture().pixels()->image;
    std::set<QRgb> colours;  // of the third row's cell, without its lines
    // These ranges lie inside the third row (74 to 100) and the first column (32 to 104), clear of
    // the lines. A drawn digit has smoothed edges and so gives more than two colours.
    for (float y = 78; y < 96; ++y)
        for (float x = 50; x < 100; ++x) {
            const ui::Point place = at(x, y);
            colours.insert(picture.pixel(static_cast<int>(place.x * window->scale()),
                                         static_cast<int>(place.y * window->scale())));
        }
    EXPECT_GT(colours.size(), 2u);
}

TEST_F(SheetViewTest, OnlyReadsOthers) {
    show("a.json", R"([{"n": 3, "t": "x"}, {"n": 1, "t": "y"}, {"n": 2, "t": "=z"}])");
    press(60, 60);
    window->key("7");
    EXPECT_EQ(window->find("sheet-editor"), nullptr);
    EXPECT_TRUE(window->click("sh-more"));
    EXPECT_EQ(window->find("m-ra"), nullptr);
    EXPECT_TRUE(window->click("m-down"));
    // The sorted rows come from a worker, so selecting and copying are repeated until they match.
    // The titles stay on top.
    ASSERT_TRUE(window->wait_for([&] {
        window->pass_time(20ms);
        press(10, 10);
        return copied() == "n\tt\n3\tx\n2\t=z\n1\ty";
    }));
    EXPECT_TRUE(window->click("sh-chart"));
    EXPECT_TRUE(window->text_of("sheet-chart").contains("by"));
    EXPECT_TRUE(window->click("ch-line"));
    const ui::Box plot = *window->box_of("ch-plot");
    ASSERT_TRUE(window->wait_for([&] {
        // A new series drops the hovered point, so each try moves the pointer again, between two
        // places. The first point is the first row as sorted.
        window->move({plot.x + 44 + static_cast<float>(window->width()) / 1e4f, plot.y + 40});
        window->move({plot.x + 47, plot.y + 40});
        return window->text_of("ch-status") == "x  3";
    }));
}

}  // namespace
}  // namespace zelk::app
