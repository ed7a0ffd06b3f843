/*
 * Runs one conversation with all the kinds of old calls through express_with and checks each
 * message at its old index, as messages are replaced but never removed.
 */
#include "engine/agent/conversation/earlier_calls.h"

#include <gtest/gtest.h>

namespace zelk::agent {
namespace {

TEST(EarlierCalls, AreToldWithTheToolsOfToday) {
    auto call = [](std::string id, std::string name, std::string arguments) {
        return ToolCall{.id = std::move(id), .name = std::move(name), .arguments_json = std::move(arguments)};
    };
    auto result = [](std::string id, std::string output) {
        return ToolResult{.call_id = std::move(id), .output = std::move(output)};
    };
    // Call 1 is alone and can become a shell call. Call 2 could too, but shares its message with a
    // screen action. Call 4 comes with a text of its own, and call 5 has wrapped arguments.
    std::vector<ModelMessage> messages{
        AssistantMessage{
            .tool_calls = {call("1", "terminal",
                                R"({"action":"exec","yield_time_ms":5,"cwd":"/w","command":"make"})")}},
        result("1", "built"),
        AssistantMessage{.tool_calls = {call("2", "terminal", R"({"action":"exec","command":"top"})"),
                                        call("3", "terminal", R"({"action":"screen"})")}},
        result("2", ""),
        result("3", "a screen"),
        AssistantMessage{.text = "Ask them.",
                         .tool_calls = {call("4", "subagent", R"({"command":{"create":{"task":"x"}}})")}},
        result("4", "made"),
        AssistantMessage{.tool_calls = {call("5", "read_tool_result", R"({"request":{"handle":"T1"}})")}}};
    tools::Tool shell, subagent;
    shell.definition.name = "shell";
    subagent.definition.name = "subagent";
    // A shell without a terminal and a subagent tool switch on both rewrites.
    express_with(std::make_shared<const std::vector<tools::Tool>>(std::vector{shell, subagent}), messages);

    // std::get throws for another kind of message, so this also proves that results 3, 4 and 6
    // became assistant texts.
    auto answer = [&](size_t at) { return std::get<AssistantMessage>(messages.at(at)); };
    EXPECT_EQ(answer(0).tool_calls.at(0).name, "shell");
    // yield_time_ms is gone, and the members come in the order in which they are written, not in
    // that of the old call.
    EXPECT_EQ(answer(0).tool_calls.at(0).arguments_json, R"({"action":"run","command":"make","cwd":"/w"})");
    EXPECT_EQ(std::get<ToolResult>(messages[1]).output, "built");
    EXPECT_EQ(answer(2).text, "Prior terminal actions are represented as completed history summaries below.");
    // An empty output ends the summary at the bracket, with no mention of a result.
    EXPECT_EQ(answer(3).text, "[Prior terminal exec action completed.]");
    EXPECT_EQ(answer(4).text, "[Prior terminal screen action completed. Stored result follows.]\na screen");
    // The message lost its call but had a text, so no note takes its place.
    EXPECT_EQ(answer(5).text, "Ask them.");
    EXPECT_EQ(answer(6).text, "[Prior subagent create action completed. Stored result follows.]\nmade");
    EXPECT_EQ(answer(7).tool_calls.at(0).arguments_json, R"({"handle":"T1"})");
}

}  // namespace
}  // namespace zelk::agent
