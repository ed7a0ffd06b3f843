/*
 * Checks that refusal_in joins message and advice with a line break, and adds no break without
 * advice.
 */
#include "engine/conversation/refusal.h"

#include <gtest/gtest.h>

namespace zelk::conversation {
namespace {

TEST(Refusal, SaysWhyAndWhatTheReviewAdvises) {
    EXPECT_EQ(
        refusal_in(R"({"error":{"type":"tool_review_held","message":"Held","held":true,"advice":"Look"}})"),
        "Held\nLook");
    EXPECT_EQ(refusal_in(R"({"error":{"type":"tool_permission_denied","message":"No","denied":true}})"),
              "No");
    // A failed call has the same wrapper, but is neither denied nor held.
    EXPECT_EQ(refusal_in(R"({"error":{"type":"tool_failed","message":"Oh"}})"), "");
}

}  // namespace
}  // namespace zelk::conversation
