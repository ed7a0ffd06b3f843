/*
 * Checks the words for schedules and times directly, then drives the page in a test window by
 * clicking elements by id and reading their text. The page tests use a temporary home and point
 * ZELK_BIN at a program that stands in for the engine. Because work finishes in the background,
 * they wait for results instead of expecting them right after a click.
 */
#include "app/tides/tides_page.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "app/tides/tide_words.h"
#include "app/window/window_test.h"
#include "base/sync/deadline.h"

namespace zelk::app {
namespace {

TEST(TideWords, SayWhenItRuns) {
    struct Case {
        std::string_view schedule, words;
    };
    // The last four have no words of their own and must come back unchanged: a zero count, an
    // unknown unit, a number that overflows and an empty text.
    for (const Case& c :
         {Case{"daily 08:00", "Every day at 08:00"}, Case{"weekdays 09:00", "Weekdays at 09:00"},
          Case{"30m", "Every 30 minutes"}, Case{"1h", "Every hour"}, Case{"0m", "0m"}, Case{"5x", "5x"},
          Case{"99999999999999999999m", "99999999999999999999m"}, Case{"", ""}})
        EXPECT_EQ(schedule_description(c.schedule), c.words);
    // Exactly one minute ahead is the edge that still counts as soon.
    background::Tide tide{.next_run_ms = 60'000, .last_run_ms = -1};
    EXPECT_EQ(tide_status_text(tide, 0), "Next run soon");
    // Two hours and one minute, rounded down to hours.
    tide.next_run_ms = 7'260'000;
    EXPECT_EQ(tide_status_text(tide, 0), "Next run in 2h");
    tide.last_run_ms = 1;
    tide.last_status = "failed";
    // 5,400,000 ms have passed, an hour and a half, which gives "1h".
    EXPECT_EQ(tide_last_run_text(tide, 5'400'001), "Last run failed 1h ago");
    tide.last_status = "running";
    EXPECT_EQ(tide_last_run_text(tide, 5'400'001), "");
}

// No engine runs here.
class TidesPage : public MainWindowTest {
protected:
    // Writing the note also creates the work folder, which the form test later expects as the
    // Tide's workspace.
    TidesPage() {
        home.write("work/notes.txt", "milk\n");
        open();
    }

    // Members are built before the constructor's body, so the variable is set before open() runs.
    // The program exits with a failure at once, which makes "Run now" fail below.
    test::TempEnvironment program{"ZELK_BIN", "/bin/false"};
};

TEST_F(TidesPage, MakesATideByItsFormOrInOneSentenceAndRemovesItWithASecondClick) {
    ASSERT_TRUE(window->click("nav-tides"));
    ASSERT_TRUE(sees("tides", "No Tides yet"));
    ASSERT_TRUE(window->click("tide-new"));
    ASSERT_TRUE(window->click("tide-create"));
    EXPECT_TRUE(sees("tide-error", "Say what the Tide should do"));
    main->memory.of<TidesMemory>().prompt.cell().value.set_text("  check the build ");
    // An hour of 24 is refused, while "8:05" further down is accepted and stored as 08:05.
    main->memory.of<TidesMemory>().time.cell().value.set_text("24:00");
    ASSERT_TRUE(window->click("tide-create"));
    EXPECT_TRUE(sees("tide-error", "Use a time like 08:00"));
    main->memory.of<TidesMemory>().time.cell().value.set_text("8:05");
    ASSERT_TRUE(window->click("tide-a-edit"));
    ASSERT_TRUE(window->click("tide-create"));
    ASSERT_TRUE(sees("tide-tide-1", "Every day at 08:05"));
    EXPECT_TRUE(window->text_of("tide-tide-1").contains("Can edit files"));
    // No folder was chosen in the form, so create_tide falls back to the window's working folder.
    EXPECT_EQ(background::list_tides()->at(0).workspace, home / "work");

    ASSERT_TRUE(window->click("tide-inline-interval"));
    ASSERT_TRUE(window->click("tide-int-opt/4"));
    ASSERT_TRUE(window->click("tide-inline-work"));
    ASSERT_TRUE(window->click("tide-work-opt/1"));
    ASSERT_TRUE(window->click("tide-inline-create"));
    ASSERT_TRUE(sees("tide-tide-2", "Weekdays at 09:00"));

    // The second click has to come within the three seconds that the question stays.
    ASSERT_TRUE(window->click("tide-del-tide-1"));
    EXPECT_TRUE(sees("tide-del-tide-1", "Delete?"));
    ASSERT_TRUE(window->click("tide-del-tide-1"));
    EXPECT_TRUE(window->wait_for([&] { return window->find("tide-tide-1") == nullptr; }));
    ASSERT_TRUE(window->click("tide-run-tide-2"));
    EXPECT_TRUE(sees("tide-error", "The Tide could not run")) << "also while no form is open";
}

TEST_F(TidesPage, TheFirstTideFromAShellIsServedAtOnce) {
    // The script appends its arguments to a file beside itself, so the test can see how it was
    // started.
    const std::string engine = home.write("engine", "#!/bin/sh\necho \"$@\" >> \"$0.told\"\n");
    ::chmod(engine.c_str(), 0700);
    // Takes the place of the fixture's program until the test ends.
    const test::TempEnvironment teller{"ZELK_BIN", engine.c_str()};
    // Stores the Tide directly and not through the page, so create_tide never gets to start the
    // server; the window has to notice the new Tide itself.
    ASSERT_TRUE(
        background::run_tides_operation({.op = "create", .prompt = "x", .schedule = "1h"}, wall_ms()));
    // The engine of the page for a new task may start as late, and tells its words, too.
    EXPECT_TRUE(
        window->wait_for([&] { return home.read("engine.told").contains("tides serve --with-app\n"); }));
}

}  // namespace
}  // namespace zelk::app
