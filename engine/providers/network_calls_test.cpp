/*
 * Notes 35 calls and checks what the history keeps of them. That history belongs to the whole
 * process, so totals are compared with those from before.
 */
#include "engine/providers/network_calls.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace zelk::providers {
namespace {

TEST(NetworkCalls, KeepTheNewestAndWhatFailed) {
    const NetworkHistory before = network_history();
    constexpr uint64_t kTurn = 1'000'000;
    // 17 turns for 16 places, so at least one is forgotten. Status 399 is just below what counts
    // as failed.
    for (uint64_t i = 0; i < 33; ++i) note_network_call({.at_ms = 5, .turn = kTurn + i % 17, .status = 399});
    note_network_call({.turn = kTurn + 16, .by_subagent = true, .duration_ms = 7, .status = 404});
    note_network_call({.model = std::string(63, 'm') + "€",
                       .error = "InvalidProviderPrompt",
                       .provider_error = "a\t\"b\"\xff"});
    const NetworkHistory now = network_history();
    EXPECT_EQ(now.recent.size(), 32u);
    EXPECT_EQ(now.calls - before.calls, 35u);
    // The 404, and the call that has an error name but no status.
    EXPECT_EQ(now.errors - before.errors, 2u);
    EXPECT_EQ(now.turns.size(), 16u);
    EXPECT_GT(now.turns_forgotten, before.turns_forgotten);
    const auto last_turn = std::ranges::find(now.turns, kTurn + 16, &TurnCalls::turn);
    ASSERT_NE(last_turn, now.turns.end());
    EXPECT_EQ(last_turn->by_subagents, 1u);
    EXPECT_EQ(last_turn->total_ms, 7u);

    ASSERT_GE(now.failed.size(), 2u);
    const NetworkCall& last = now.failed.back();
    EXPECT_EQ(last.model, std::string(63, 'm'));
    // The tab becomes a blank, the double quotes single ones, and the byte that is no UTF-8 a
    // question mark.
    EXPECT_EQ(last.provider_error, "a 'b'?");
    EXPECT_EQ(now.failed[now.failed.size() - 2].status, 404);
}

}  // namespace
}  // namespace zelk::providers
