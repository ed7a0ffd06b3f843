/*
 * Checks that usage sums stop at the largest number, and that an estimate counts a word as one
 * when it comes in two pieces.
 */
#include "engine/conversation/usage.h"

#include <gtest/gtest.h>

namespace zelk::conversation {
namespace {

TEST(Usage, AddsWhatWasReported) {
    UsageRecord total;
    add_usage(total, {.output = 3, .reasoning = UINT64_MAX});
    add_usage(total, {.input = 0, .output = 4, .reasoning = 1});
    EXPECT_EQ(total, (UsageRecord{.input = 0, .output = 7, .reasoning = UINT64_MAX}));
}

TEST(Usage, EstimatesTokensAcrossPieces) {
    TokenEstimate estimate;
    EXPECT_EQ(estimate.tokens(), 0u);
    estimate.add("an ap");
    // "an" is one token, and the open "ap" counts as (2 + 3) / 4 = 1.
    EXPECT_EQ(estimate.tokens(), 2u);
    estimate.add("ple\n\n");  // five bytes in all
    EXPECT_EQ(estimate.tokens(), 3u);
}

}  // namespace
}  // namespace zelk::conversation
