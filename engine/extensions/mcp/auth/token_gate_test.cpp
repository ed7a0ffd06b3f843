/*
 * Runs one gate through sign-in, refreshes and refusals, comparing the actions with short text;
 * the steps build on each other, so their order matters.
 */
#include "engine/extensions/mcp/auth/token_gate.h"

#include <gtest/gtest.h>

#include <string>

namespace zelk::extensions::mcp {
namespace {

std::string told(const TokenGate::Actions& actions) {
    // In the order of Action::Kind, whose value is the index. A refresh has request 0 and prints
    // as a bare word.
    static constexpr const char* kWords[] = {"send", "refresh", "fail", "fail_for_now"};
    std::string all;
    for (const auto& action : actions) {
        all += all.empty() ? "" : " ";
        all += kWords[static_cast<int>(action.kind)];
        if (action.request) all += std::to_string(action.request);
    }
    return all;
}

TEST(McpTokenGate, OneRefreshServesAllThatWait) {
    TokenGate gate;
    EXPECT_EQ(told(gate.send(1, false)), "send1") << "whoever has no token goes without";
    EXPECT_EQ(told(gate.rejected(1)), "fail1");
    EXPECT_EQ(told(gate.signed_in(true)), "");
    EXPECT_EQ(told(gate.send(2, true)), "refresh");
    EXPECT_EQ(told(gate.send(3, true)), "");
    EXPECT_EQ(told(gate.refreshed(TokenGate::Refresh::ok)), "send2 send3");
    EXPECT_EQ(told(gate.rejected(2)), "refresh");
    EXPECT_EQ(told(gate.refreshed(TokenGate::Refresh::ok)), "send2");
    // Request 3 went out with generation 2 and the refresh for request 2 made 3, so it goes again
    // at once.
    EXPECT_EQ(told(gate.rejected(3)), "send3") << "a newer token came meanwhile";
    EXPECT_EQ(told(gate.rejected(2)), "fail2") << "no request goes a third time";
    EXPECT_EQ(told(gate.send(4, true)), "refresh");
    EXPECT_EQ(told(gate.refreshed(TokenGate::Refresh::failed)), "fail_for_now4");
    // A failed refresh kept the token, so another is tried.
    EXPECT_EQ(told(gate.send(5, true)), "refresh");
    EXPECT_EQ(told(gate.refreshed(TokenGate::Refresh::refused)), "fail5");
    EXPECT_EQ(told(gate.refreshed(TokenGate::Refresh::ok)), "") << "nobody asked";
}

}  // namespace
}  // namespace zelk::extensions::mcp
