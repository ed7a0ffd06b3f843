/*
 * Checks the exact escape sequences that TerminalReports hands out for an agent's own state and
 * for its subagents. Each test drives one object through a series of take() calls, so an
 * expectation also depends on what the calls before it have already told.
 */
#include "engine/tui/app/terminal_reports.h"

#include <gtest/gtest.h>

#include "tests/temp_folder.h"

namespace zelk::tui {
namespace {

TEST(TerminalReports, TellsTheTerminalWhoWaitsForWhom) {
    test::TempEnvironment term{"TERM", "xterm-ghostty"}, program{"TERM_PROGRAM", nullptr},
        tmux{"TMUX", nullptr};
    using Kind = AgentState::Kind;
    // shows_progress_ is const and settled in the constructor, so the environment must be set
    // before this.
    TerminalReports reports;
    EXPECT_EQ(reports.take({Kind::working, {}, "unasked"}, 0),
              "\x1b]9;4;3;0\x1b\\\x1b]7501;state=working:app=zelk\x1b\\");
    EXPECT_EQ(reports.take({Kind::working, {}, "unasked"}, 4999), "");
    // The state is told once; progress alone is repeated after 5000 ms, and 4999 ms is still too
    // early.
    EXPECT_EQ(reports.take({Kind::working, {}, "unasked"}, 5000), "\x1b]9;4;3;0\x1b\\");
    EXPECT_EQ(reports.take({Kind::question, {}, "Q1\n of 1"}, 5001),
              "\x1b]9;4;4;100\x1b\\\x1b]7501;state=blocked:kind=question:app=zelk:msg=UTEgb2YgMQ==\x1b\\");
    EXPECT_EQ(reports.take({Kind::finished, AgentState::Outcome::done, ""}, 5002),
              "\x1b]9;4;0;0\x1b\\\x1b]7501;state=done:app=zelk\x1b\\");
}

TEST(TerminalReports, TellTheTerminalOfSubagentsOutOfSight) {
    using Kind = AgentState::Kind;
    TerminalReports reports;
    // An id with a space, as in "b 2", is expected to stay out of the reports.
    std::vector<ChildState> team{{"a1", "ants", {Kind::working, {}, {}}},
                                 {"b 2", "odd", {Kind::working, {}, {}}}};
    const std::string working = "\x1b]7501;state=working:id=subagent/a1:app=zelk:title=YW50cw==\x1b\\";
    EXPECT_EQ(reports.take(team), working);
    EXPECT_EQ(reports.take(team), "");
    team[0].state = {Kind::permission, {}, "make"};
    EXPECT_EQ(
        reports.take(team),
        "\x1b]7501;state=blocked:kind=permission:id=subagent/a1:app=zelk:title=YW50cw==:msg=bWFrZQ==\x1b\\");
    // A child that is finished and idle is cleared by its id alone.
    team[0].state = {};
    EXPECT_EQ(reports.take(team), "\x1b]7501;state=clear:id=subagent/a1\x1b\\");
}

}  // namespace
}  // namespace zelk::tui
