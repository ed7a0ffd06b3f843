/*
 * Drives the card by keys alone and checks what comes out: the answers, the flags, and the drawn
 * text with its spans joined, so that styles don't matter. The expected hints and counts depend on
 * the exact sizes passed to view().
 */
#include "engine/tui/cards/question_card.h"

#include <gtest/gtest.h>

#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

Key text_key(std::string text) { return {.kind = Key::Kind::text, .text = std::move(text)}; }

std::vector<tools::UserQuestion> questions(int count, int options) {
    std::vector<tools::UserQuestion> all(static_cast<size_t>(count));
    for (auto& question : all) {
        question.question = "Which?";
        for (int i = 1; i <= options; ++i) question.options.push_back({"Option " + std::to_string(i), {}});
    }
    return all;
}

TEST(QuestionCard, HasAnAnswerForEachQuestionBeforeItIsDone) {
    const Key enter{.kind = Key::Kind::enter}, tab{.kind = Key::Kind::tab}, up{.kind = Key::Kind::up};
    QuestionCard card(questions(3, 2));
    card.key(tab);
    card.key(text_key("2"));  // the second question; goes on to the third
    // From the first option, up goes round to the own answer, index 2 with two options.
    card.key(up);
    card.key(enter);  // nothing written yet
    EXPECT_FALSE(card.take_answers());
    card.key(text_key("1 of each"));
    card.key(enter);  // and back to the first
    // The first option is selected from the start, so enter alone takes it.
    card.key(enter);
    EXPECT_EQ(card.take_answers(), (Texts{"Option 1", "Option 2", "1 of each"}));
}

TEST(QuestionCard, AServersQuestionIsShownAsItIsWrittenAndCanBeClosed) {
    auto asked = questions(2, 1);
    asked[0].question = "Open https://example.com/*a*/_b_?\n# zelk asks";
    for (auto& question : asked) question.of_server = true;
    QuestionCard card(asked);
    std::string shown;
    for (const Line& row : card.view({60, 12}, 10, built_in_theme(true)))
        for (const Span& span : row) shown += span.text;
    EXPECT_NE(shown.find("https://example.com/*a*/_b_?"), std::string::npos) << shown;
    EXPECT_NE(shown.find("# zelk asks"), std::string::npos) << shown;
    card.key({.kind = Key::Kind::escape});
    EXPECT_FALSE(card.cancelled()) << "the turn goes on";
    // An empty list, not nullopt, tells the owner that the questions were closed.
    EXPECT_EQ(card.take_answers(), Texts());
}

TEST(QuestionCard, SaysWhichSubagentAsks) {
    QuestionCard card(questions(3, 2), "scout");
    const auto last = [&](int columns) {
        std::string text;
        const std::vector<Line> rows = card.view({columns, 20}, 20, built_in_theme(true));
        for (const Span& span : rows.back()) text += span.text;
        return text;
    };
    EXPECT_TRUE(last(110).ends_with("  scout asks · Question 1 of 3")) << last(110);
    // Beside 1/3 there are 43 columns left, which is what this hint takes with its two blanks in
    // front.
    EXPECT_EQ(last(50), "  tab questions · enter answer · esc cancel  1/3");
}

TEST(QuestionCard, KeepsTheChosenOptionInViewWhereThereIsLittleRoom) {
    QuestionCard card(questions(1, 6));
    for (int i = 0; i < 4; ++i) card.key({.kind = Key::Kind::down});
    std::string shown;
    const auto rows = card.view({60, 12}, 9, built_in_theme(true));
    EXPECT_LE(rows.size(), 9u);
    for (const Line& row : rows)
        for (const Span& span : row) shown += span.text;
    EXPECT_NE(shown.find("❯ 5) Option 5"), std::string::npos) << shown;
    EXPECT_NE(shown.find("↑ "), std::string::npos) << shown;
    // Of 9 rows 6 are for the question and the list, and 4 of them remain after the question and a
    // blank. The counts take two and options 4 and 5 the others, so option 6 and the own answer
    // are below.
    EXPECT_NE(shown.find("↓ 2 more"), std::string::npos) << shown;
}

}  // namespace
}  // namespace zelk::tui
