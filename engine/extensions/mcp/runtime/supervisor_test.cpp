/*
 * Drives a Supervisor by hand with made-up times and compares the actions it returns, written out
 * by told, with the expected ones. No server runs and nothing waits. Events build on those before
 * them, so their order within a test matters.
 */
#include "engine/extensions/mcp/runtime/supervisor.h"

#include <gtest/gtest.h>

#include <string>

namespace zelk::extensions::mcp {
namespace {

std::string told(const Supervisor::Actions& actions) {
    // Both tables follow the order of their enums and are indexed by value. A new enumerator needs
    // its word at the same place.
    static constexpr const char* kWords[] = {"start",       "stop", "list", "list_known",
                                             "list_failed", "send", "end"};
    static constexpr const char* kEnds[] = {"never_sent", "cancelled", "lost",
                                            "full",       "dropped",   "dropped_midway"};
    std::string all;
    for (const auto& action : actions) {
        all += all.empty() ? "" : " ";
        all += kWords[static_cast<int>(action.kind)];
        // Zero counts as no call, so the tests number calls from 1. An ended call reads like
        // "end1:lost".
        if (action.call) all += std::to_string(action.call);
        if (action.kind == Supervisor::Action::Kind::end)
            all += std::string(":") + kEnds[static_cast<int>(action.why)];
    }
    return all;
}

TEST(McpSupervisor, TriesLessAndLessOftenThenOnceForEachWish) {
    Supervisor server({});
    EXPECT_EQ(told(server.want_tools(0)), "start");
    int64_t now = 0;
    // The first start and these seven make the eight allowed in a row; the next loss ends in
    // failed.
    for (int64_t wait : {1000, 2000, 4000, 8000, 16000, 30000, 30000}) {
        EXPECT_EQ(told(server.down(now)), "");
        EXPECT_EQ(server.due(), now + wait);
        EXPECT_EQ(told(server.tick(now += wait)), "start");
    }
    EXPECT_EQ(told(server.down(now)), "list_failed");
    EXPECT_EQ(server.phase(), Supervisor::Phase::failed);
    EXPECT_EQ(told(server.want_call(1, now)), "start");
    EXPECT_EQ(told(server.down(now)), "end1:never_sent");
    EXPECT_EQ(server.phase(), Supervisor::Phase::failed);
}

TEST(McpSupervisor, CallsWaitForItsStartAndEndWithIt) {
    Supervisor server({});
    EXPECT_EQ(told(server.want_call(1, 0)), "start");
    EXPECT_EQ(told(server.want_call(2, 0)), "");
    EXPECT_EQ(told(server.cancel(2)), "end2:cancelled");
    EXPECT_EQ(told(server.up(0)), "send1");
    // Together with call 1 these are 24, the most it takes, so call 26 is refused.
    for (uint32_t call = 3; call <= 25; ++call)
        EXPECT_EQ(told(server.want_call(call, 0)), "send" + std::to_string(call));
    EXPECT_EQ(told(server.want_call(26, 0)), "end26:full");
    EXPECT_EQ(told(server.cancel(3)), "") << "it was sent: the connection ends it";
    // Leaves calls 1 and 3. Cancelling 3 had no effect, as it was sent, so both are lost with the
    // connection.
    for (uint32_t call = 4; call <= 25; ++call) server.answered(call, false, 0);
    EXPECT_EQ(told(server.down(0)), "end1:lost end3:lost");
}

TEST(McpSupervisor, StopsWhenNobodyNeedsIt) {
    Supervisor server({.idle_ms = 1000});
    server.want_call(1, 0);
    server.up(0);
    EXPECT_EQ(told(server.tick(5000)), "") << "it works";
    // The idle time counts from this answer, not from the start: 5000 + 1000 = 6000.
    server.answered(1, false, 5000);
    EXPECT_EQ(told(server.tick(5999)), "");
    EXPECT_EQ(told(server.tick(6000)), "stop");
    EXPECT_EQ(told(server.want_tools(7000)), "list_known") << "that starts nothing";
    EXPECT_EQ(told(server.want_call(2, 7000)), "start");
    EXPECT_EQ(told(server.up(7000)), "list send2") << "they may have changed";
}

TEST(McpSupervisor, BeginsAnewAfterTwoLostCalls) {
    // Without an idle time, the stop below can come only from the lost calls.
    Supervisor server({.idle_ms = 0});
    server.want_call(1, 0);
    server.up(0);
    EXPECT_EQ(told(server.answered(1, true, 0)), "");
    server.want_call(2, 0);
    EXPECT_EQ(told(server.answered(2, true, 0)), "stop");
    EXPECT_EQ(told(server.want_call(3, 0)), "start");
}

}  // namespace
}  // namespace zelk::extensions::mcp
