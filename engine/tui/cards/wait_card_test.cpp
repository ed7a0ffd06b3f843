/*
 * Checks which choices a card without a subagent offers, in what order and words, by drawing it
 * and reading the numbered rows back as one string.
 */
#include "engine/tui/cards/wait_card.h"

#include <gtest/gtest.h>

#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

std::string choices(const agent::TurnState& state) {
    std::string all;
    const Theme theme;
    for (const Line& row : WaitCard(state).view(80, 20, theme)) {
        std::string text;
        for (const Span& span : row) text += span.text;
        const size_t digit = text.find_first_of("123456789");
        // In a choice row the digit follows four bytes, or six when selected, as "▸" takes three
        // bytes where a space takes one. The bound of 8 and the space behind the digit tell these
        // rows from a message with a number farther right.
        if (digit != text.npos && digit < 8 && text.size() > digit + 1 && text[digit + 1] == ' ')
            all += text.substr(digit) + "; ";
    }
    return all;
}

TEST(WaitCard, OffersWhatHelps) {
    using Need = agent::TurnFailureKind;
    EXPECT_EQ(choices({.need = Need::quota, .message = "Out of credits"}),
              "1 I added credits, retry; 2 Switch to another model; 3 Cancel this turn; ");
    EXPECT_EQ(choices({.need = Need::daily_limit, .message = "Usage limit reached", .on_plan = true}),
              "1 Use a Gemini API key; 2 Switch to another model; 3 Retry; 4 Cancel this turn; ");
    EXPECT_EQ(choices({.need = Need::daily_limit, .message = "Usage limit reached"}),
              "1 Switch to another model; 2 Retry; 3 Cancel this turn; ");
    EXPECT_EQ(choices({.need = Need::sign_in, .message = "Sign-in expired"}),
              "1 Retry; 2 Sign in; 3 Change model; 4 Stop this turn; ");
}

}  // namespace
}  // namespace zelk::tui
