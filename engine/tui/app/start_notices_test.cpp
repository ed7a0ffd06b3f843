/*
 * Checks the summary of what the model gets, first for a session with almost nothing set, then for
 * one with more tools than are listed.
 */
#include "engine/tui/app/start_notices.h"

#include <gtest/gtest.h>

#include "engine/agent/events.h"
#include "engine/agent/session.h"

namespace zelk::tui {
namespace {

TEST(StartNotices, TellWhatTheModelGets) {
    agent::AgentSession session;
    session.setup.base_prompt = "Be brief.";
    // Provider and effort stay at their defaults, which the summary words as "gateway" and "auto".
    ModelChoice model;
    model.model = "tiny";
    EXPECT_EQ(model_gets(session, model).text, "provider: gateway · model: tiny · effort: auto");
    EXPECT_EQ(model_gets(session, model).detail,
              "system prompt: 9 bytes\ntools the model can use: 0\nskills: still loading\n"
              "MCP servers: none");
    // Two more than the eight that are named, so the list must end in "+2 more".
    std::vector<tools::Tool> tools(10);
    for (size_t i = 0; i < tools.size(); ++i) tools[i].definition.name = "t" + std::to_string(i);
    session.setup.tools = std::make_shared<const std::vector<tools::Tool>>(std::move(tools));
    EXPECT_TRUE(
        model_gets(session, model).detail.contains("use: 10 (t0, t1, t2, t3, t4, t5, t6, t7, +2 more)"));
}

}  // namespace
}  // namespace zelk::tui
