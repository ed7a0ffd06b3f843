#include "engine/tui/cards/approval_card.h"

#include <gtest/gtest.h>

#include "base/sync/deadline.h"

namespace zelk::tui {
namespace {

TEST(ApprovalCard, IsNotAnsweredByWhoeverTypesSomethingElse) {
    TestClock clock(1'000'000);
    policy::ApprovalRequest request;
    request.action.detail = policy::CommandAction{.command = "rm -r x"};
    ApprovalCard card(request);
    for (const char* typed : {"a", "l", "s", "o", " ", "1"})
        EXPECT_FALSE(card.key({.kind = Key::Kind::text, .text = typed})) << typed;
    EXPECT_FALSE(card.key({.kind = Key::Kind::enter}));
    clock.advance(kTypingPauseMs);
    auto answer = card.key({.kind = Key::Kind::text, .text = "1"});
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->choice, policy::ApprovalAnswer::Choice::once);
}

}  // namespace
}  // namespace zelk::tui
