/*
 * Drives ApprovalCard as a terminal would: keys go in through key(), while answers, refusals and
 * rows of text come back from take_answer(), take_refusal(), view() and screen(). The tests build
 * a request, make a card of it and compare the results with literal text and choices. The card
 * keeps its selection, notes and scroll position between calls, so the order of keys and drawings
 * within a test matters.
 */
#include "engine/tui/cards/approval_card.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <utility>

#include "base/text/cut.h"

namespace zelk::tui {
namespace {

using Choice = policy::ApprovalAnswer::Choice;

// Styles are dropped and each row ends with a newline, so a search for text with "\n" in it also
// checks where a row ends.
std::string text_of(const std::vector<Line>& rows) {
    std::string text;
    for (const Line& row : rows) {
        for (const Span& span : row) text += span.text;
        text += "\n";
    }
    return text;
}

Key typed(std::string text) { return {.kind = Key::Kind::text, .text = std::move(text)}; }

// With an always_label the card has three choices: once, always and deny, in that order.
ApprovalCard command_card(std::string command) {
    policy::ApprovalRequest request{.always_label = "Yes, and don't ask again", .takes_note = true};
    request.action.detail = policy::CommandAction{.command = std::move(command)};
    return ApprovalCard(std::move(request));
}

TEST(ApprovalCard, AnswersWithTheChoiceAndItsNote) {
    struct Case {
        std::vector<Key> keys;
        Choice choice;
        std::string note;
    };
    const Key enter{.kind = Key::Kind::enter}, tab{.kind = Key::Kind::tab}, up{.kind = Key::Kind::up};
    // A digit answers at once, but within a note it is text: "1 is enough" doesn't choose 1. Up
    // from the first choice wraps to deny, and three ups come round to the first, whose note "go
    // on" was kept meanwhile.
    for (const Case& c : {Case{{typed("2")}, Choice::always, ""},
                          Case{{up, tab, typed("1 is enough"), enter}, Choice::deny, "1 is enough"},
                          Case{{tab, typed("go on"), up, up, up, enter}, Choice::once, "go on"},
                          Case{{{.kind = Key::Kind::escape}}, Choice::deny, ""}}) {
        ApprovalCard card = command_card("make");
        ASSERT_TRUE(card.view({80, 24}, 20, built_in_theme(true)).whole);
        for (const Key& key : c.keys) EXPECT_TRUE(card.key(key));
        auto answer = card.take_answer();
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->choice, c.choice);
        EXPECT_EQ(answer->note, c.note);
    }
    EXPECT_FALSE(command_card("make").key(typed("y")));  // text is for the composer
}

TEST(ApprovalCard, SaysInFullWhatHoldsForLonger) {
    ApprovalCard card = command_card("make");
    const Theme& theme = built_in_theme(true);
    for (const std::vector<Line>& rows : {card.view({24, 24}, 20, theme).rows, card.screen({24, 24}, theme)})
        EXPECT_NE(text_of(rows).find(" Yes, and don't\n       ask again\n"), std::string::npos)
            << text_of(rows);
}

TEST(ApprovalCard, TellsOnceThatANoteIsFull) {
    ApprovalCard card = command_card("make");
    ASSERT_TRUE(card.view({80, 24}, 20, built_in_theme(true)).whole);
    auto refused = [&](const Key& key) {
        EXPECT_TRUE(card.key(key));
        return card.take_refusal();
    };
    card.key({.kind = Key::Kind::tab});
    // The note holds 4096 bytes. The first key over that is reported, the next is not; a backspace
    // makes room for one "b", and the one after it is reported anew.
    EXPECT_FALSE(refused(typed(std::string(4096, 'a'))));
    EXPECT_TRUE(refused(typed("b")));
    EXPECT_FALSE(refused(typed("b")));
    EXPECT_FALSE(refused({.kind = Key::Kind::backspace}));
    EXPECT_FALSE(refused(typed("b")));
    EXPECT_TRUE(refused(typed("b")));
}

TEST(ApprovalCard, NamesTheWholeFileInANarrowTerminal) {
    policy::ApprovalRequest request;
    // With "  Write " before it this path of 37 columns would need 45, so the title can't show it
    // whole in 40. On an indented row of its own it needs 39.
    request.action.detail = policy::FileMutation{.path = "some/deep/folder/with_a_long_name.txt"};
    const std::string shown =
        text_of(ApprovalCard(std::move(request)).view({40, 24}, 20, built_in_theme(true)).rows);
    EXPECT_TRUE(shown.contains("  some/deep/folder/with_a_long_name.txt\n  Apply this change?\n")) << shown;
}

TEST(ApprovalCard, ShowsAllOfAFileChangeOnItsOwnScreen) {
    auto change = std::make_shared<CommittedFilePresentation>();
    change->path = "src/a.c";
    change->additions = 60;
    change->review_lines.emplace();
    for (uint32_t i = 1; i <= 60; ++i)
        change->review_lines->push_back(
            {.text = "line " + std::to_string(i) + ";", .new_line = i, .kind = DiffLine::Kind::addition});
    policy::ApprovalRequest request;
    request.action.detail = policy::FileMutation{.path = "/w/src/a.c", .edit = true, .preview = change};
    ApprovalCard made(std::move(request)), card(std::move(made));  // as it gets its place
    const Theme& theme = built_in_theme(true);
    EXPECT_FALSE(card.view({80, 24}, 20, theme).whole);

    std::string screen = text_of(card.screen({80, 24}, theme));
    EXPECT_NE(screen.find("   60 + line 60;\n┄"), std::string::npos) << screen;
    EXPECT_NE(screen.find("Apply this change?"), std::string::npos) << screen;
    EXPECT_NE(screen.find("Edit src/a.c +60 -0"), std::string::npos) << screen;
    EXPECT_NE(screen.find("wheel scroll"), std::string::npos) << screen;
    for (int i = 0; i < 10; ++i) card.key({.kind = Key::Kind::page_up});
    screen = text_of(card.screen({80, 24}, theme));
    EXPECT_TRUE(screen.starts_with("      1 + line 1;\n")) << screen;
    // Each row shows, or is counted where it is.
    for (int page = 0, above = 0; above < 47; ++page) {
        ASSERT_LT(page, 20) << screen;
        // With n plus signs there are n + 1 pieces, and the sign in "+60" isn't a row, hence the
        // 2.
        const int shown = static_cast<int>(split(screen, '+').size()) - 2;  // the title has one, too
        const std::string below = fmt::format("↓ {} more · pgdn\n┄", 60 - above - shown);
        EXPECT_TRUE(screen.contains(below) || above + shown == 60) << screen;
        card.key({.kind = Key::Kind::page_down});
        screen = text_of(card.screen({80, 24}, theme));
        ASSERT_TRUE(screen.starts_with("  ↑ ")) << screen;
        // "  ↑ " is 6 bytes, as the arrow takes three in UTF-8; the number of hidden rows follows,
        // and atoi stops after its digits.
        const int before = std::exchange(above, std::atoi(screen.c_str() + 6));
        EXPECT_TRUE(screen.contains(fmt::format(" + line {};\n", above + 1))) << screen;
        EXPECT_LE(above, before + shown) << "rows that never showed";
    }
    EXPECT_EQ(card.screen({30, 5}, theme).size(), 5u);
}

}  // namespace
}  // namespace zelk::tui
