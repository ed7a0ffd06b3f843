/*
 * Checks two promises about tool sets: each built-in tool has facts under its own name, and the
 * set for a step drops what the rules deny outright, yet stays the same while nothing changes.
 */
#include "engine/tools/workshop.h"

#include <gtest/gtest.h>

#include "engine/conversation/tool_facts.h"
#include "engine/tools/monitor/monitors.h"

namespace zelk::tools {
namespace {

TEST(BuiltInTools, AreKnownToAllWhoAskWhatAToolIs) {
    Workshop workshop = make_workshop({});
    // Put in before the tools are built: without monitors an agent can have none, and the check
    // should cover what depends on them.
    workshop.monitors = std::make_shared<monitor::Monitors>(nullptr);
    const ToolSet tools = built_in_tools(workshop);
    for (const Tool& tool : *tools)
        EXPECT_TRUE(facts_of(tool.definition.name))
            << tool.definition.name << " has no row in tool_facts.cpp";
}

TEST(StepTools, LeaveOutWhatRulesDenyAndStayTheSame) {
    using Decision = policy::PermissionRule::Decision;
    const Workshop workshop = make_workshop({});
    const ToolSet own = built_in_tools(workshop);
    policy::Permissions permissions{.mode = PermissionMode::auto_};
    const ToolSet all = tools_of_step(own, workshop, permissions, nullptr);
    EXPECT_FALSE(find_tool(all, "vision")) << "it comes with the images that it is for";

    // The first rule covers whatever bash is asked and takes away the tool named shell. The second
    // denies some paths only, so its tool stays: one fewer in all.
    permissions.rules = {{"bash", "*", Decision::deny}, {"edit", "/etc/*", Decision::deny}};
    const ToolSet some = tools_of_step(own, workshop, permissions, all);
    EXPECT_EQ(some->size(), all->size() - 1);
    EXPECT_FALSE(find_tool(some, "shell"));
    // Passing the last set back in must return that very set, not an equal copy.
    EXPECT_EQ(tools_of_step(own, workshop, permissions, some), some);
    auto late = look_up_tool(own, workshop, "shell", Cancel::never());
    ASSERT_TRUE(late);
    EXPECT_TRUE(std::get<ToolRef>(*late)) << "the rules refuse its calls, and say why";

    // Full access sets the deny rules aside, so the set grows again although the last one was
    // smaller.
    permissions.mode = PermissionMode::full_access;
    EXPECT_EQ(tools_of_step(own, workshop, permissions, some)->size(), all->size());
}

}  // namespace
}  // namespace zelk::tools
