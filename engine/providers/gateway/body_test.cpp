/*
 * Tests the gateway's request body as text, without sending anything. Most cases compare a whole
 * body or an exact slice of it, so a changed order of members fails as well. body_of() turns an
 * error into its name, which lets a case expect either a body or a failure through the same
 * comparison. options_of() narrows the body to what follows the tool choice, and the last test
 * cuts out the content of the answer.
 */
#include "engine/providers/gateway/body.h"

#include <gtest/gtest.h>

namespace zelk::providers {
namespace {

std::string body_of(const ModelRequest& request, const GatewayRouting& routing = {}) {
    auto body = write_gateway_body(request, routing);
    return body ? *body : std::string(body.error().name);
}

// The smallest request the tests start from: one user message, no tools and no options.
ModelRequest ask_model(std::string model = "m") {
    return {.model = std::move(model), .messages = {UserMessage{.content = {.text = "hi"}}}};
}

// The members behind "toolChoice".
std::string options_of(const ModelRequest& request, const GatewayRouting& routing = {}) {
    std::string body = body_of(request, routing);
    constexpr std::string_view kBefore = R"("toolChoice":{"type":"auto"})";
    // The name of an error holds no tool choice and comes back whole, so a case can expect it here
    // too. Otherwise the slice runs to the end and keeps the body's closing brace.
    size_t at = body.find(kBefore);
    return at == body.npos ? body : body.substr(at + kBefore.size());
}

// The answer carries no replay, so its text and calls are written from the message itself.
TEST(GatewayBody, HoldsAConversation) {
    ModelRequest request = ask_model("anthropic/claude-opus-4.6");
    // With cache on, the model's name picks anthropic's form of the mark, and the breakpoint puts
    // it on the second message alone.
    request.system = {{.text = "one"}, {.text = "two \"2\"", .cache_breakpoint = true}};
    request.tools = {{"shell", "Runs it", R"({"type":"object"})"}};
    request.cache = true;
    request.effort = "high";
    request.max_output_tokens = 9;
    AssistantMessage answer{.text = "I look."};
    // The arguments of b are no JSON. They are expected as an empty object, with the call and its
    // result still in place.
    answer.tool_calls = {{.id = "a", .name = "shell", .arguments_json = R"({"command":"ls"})"},
                         {.id = "b", .name = "shell", .arguments_json = "{cut"}};
    // The image makes the first result a "content" output and adds a user message behind the tool
    // message. The second result failed and has no image, so it becomes "error-text".
    ToolResult listed{.call_id = "a", .tool_name = "shell"}, broken{.call_id = "b", .tool_name = "shell"};
    listed.output = "x.txt";
    listed.images = {{.media_type = "image/png", .base64 = std::make_shared<const std::string>("AAAA")}};
    broken.output = "no";
    broken.failed = true;
    request.messages.insert(request.messages.end(), {answer, listed, broken});
    EXPECT_EQ(
        body_of(request),
        R"({"prompt":[{"role":"system","content":"one"},)"
        R"({"role":"system","content":"two \"2\"","providerOptions":{"anthropic":{"cacheControl":{"type":"ephemeral"}}}},)"
        R"({"role":"user","content":[{"type":"text","text":"hi"}]},)"
        R"({"role":"assistant","content":[{"type":"text","text":"I look."},)"
        R"({"type":"tool-call","toolCallId":"a","toolName":"shell","input":{"command":"ls"}},)"
        R"({"type":"tool-call","toolCallId":"b","toolName":"shell","input":{}}]},)"
        R"({"role":"tool","content":[{"type":"tool-result","toolCallId":"a","toolName":"shell",)"
        R"("output":{"type":"content","value":[{"type":"text","text":"x.txt"}]}},)"
        R"({"type":"tool-result","toolCallId":"b","toolName":"shell","output":{"type":"error-text","value":"no"}}]},)"
        R"({"role":"user","content":[{"type":"text","text":"Attached image(s) from the tool result."},)"
        R"({"type":"file","mediaType":"image/png","data":{"type":"data","data":"AAAA"}}]}],)"
        R"("tools":[{"type":"function","name":"shell","description":"Runs it","inputSchema":{"type":"object"}}],)"
        R"("toolChoice":{"type":"auto"},"maxOutputTokens":9,"reasoning":"high",)"
        R"("providerOptions":{"gateway":{"caching":"auto"}}})");

    // Takes away the result for b, so that call is still open when the history ends.
    request.messages.pop_back();
    EXPECT_EQ(body_of(request), "InvalidGatewayHistory") << "a call without its answer";
}

TEST(GatewayBody, TellsOfAnotherEffortInItsPlace) {
    // Starts with the bracket of the prompt, which pins the change to the very front, right before
    // the user's message.
    constexpr std::string_view kChange =
        R"([{"role":"system","content":"","providerOptions":{"openai":{"reasoningEffortUpdate":"low"}}},)"
        R"({"role":"user",)";
    // The same request for a model that takes effort changes and for one that doesn't; for the
    // second the text must be missing.
    for (const char* model : {"openai/gpt-6", "openai/gpt-5.6-luna"}) {
        ModelRequest request = ask_model(model);
        std::get<UserMessage>(request.messages[0]).effort = "low";
        EXPECT_EQ(body_of(request).contains(kChange), std::string_view(model) == "openai/gpt-6") << model;
    }
}

TEST(GatewayBody, SaysHowToRoute) {
    // options is the rest of the body behind the tool choice, or the name of an error.
    struct Case {
        std::string model;
        bool fast, ultrafast, compact;
        GatewayRouting routing;
        std::string_view options;
    };
    for (
        const Case& c : {
            // A lone brace means that nothing was added. In the third case ultrafast overrides
            // both fast mode and the preferred anthropic; in the fourth the list is strict, so the
            // request fails. The last case spells out the version, so it has to change along with
            // ZELK_VERSION.
            Case{"m", false, false, false, {}, "}"},
            Case{"m", true, false, false, {}, R"(,"providerOptions":{"gateway":{"speed":"fast"}}})"},
            Case{
                "m",
                true,
                true,
                false,
                {{"anthropic"}, false},
                R"(,"providerOptions":{"gateway":{"only":["openai"]},"openai":{"serviceTier":"ultrafast"}}})"},
            Case{"m", false, true, false, {{"anthropic"}, true}, "UltrafastProviderRestricted"},
            Case{"m",
                 false,
                 false,
                 false,
                 {{"anthropic", "google"}, false},
                 R"(,"providerOptions":{"gateway":{"order":["anthropic","google"]}}})"},
            Case{"anthropic/x",
                 false,
                 false,
                 true,
                 {},
                 R"(,"providerOptions":{"anthropic":{"compaction":{"type":"summarize"}}}})"},
            Case{"openai/x",
                 false,
                 false,
                 true,
                 {},
                 R"(,"providerOptions":{"openai":{"compactionTrigger":true}}})"},
            Case{"zai/glm-5.2", false, false, false, {}, R"(,"headers":{"user-agent":"zelk/0.0.20"}})"},
        }) {
        ModelRequest request = ask_model(c.model);
        request.fast_mode = c.fast;
        request.ultrafast_mode = c.ultrafast;
        request.compact = c.compact;
        EXPECT_EQ(options_of(request, c.routing), c.options);
    }
}

TEST(GatewayBody, SendsAnAnswerBackInItsParts) {
    // Gives the content of the answer as it is sent, or the name of the error. The parameter is
    // the model noted in the record, while the request itself asks "m".
    auto replayed = [](std::string_view parts, std::string model = "m") {
        ModelRequest request = ask_model();
        // Eleven bytes: "first" at 0 to 4, the empty line at 5 and 6, "then" at 7 to 10. The
        // offsets in the records below count on this.
        AssistantMessage answer{.text = "first\n\nthen"};
        answer.tool_calls = {{.id = "a", .name = "t"}};
        answer.replay = ProviderReplay{{}, std::move(model), std::string(parts)};
        // Without this result the call would fail the pairing check before the record is read. Its
        // tool message also marks where the slice ends.
        request.messages = {answer, ToolResult{.call_id = "a", .tool_name = "t"}};
        std::string body = body_of(request);
        size_t at = body.find(R"("content":[)"), end = body.find(R"(]},{"role":"tool")");
        // 11 is the length of "content":[ which is cut off in front.
        return end == body.npos ? body : body.substr(at + 11, end - at - 11);
    };
    // The record leaves out call a, so it is expected behind the recorded parts, without options.
    EXPECT_EQ(
        replayed(
            R"([{"type":"reasoning","text":"hm","providerOptions":{"anthropic":{"signature":"s"}}},)"
            R"({"type":"text","offset":0,"length":5},{"type":"text","offset":7,"length":4,"providerOptions":{"openai":{"itemId":"i"}}}])"),
        R"({"type":"reasoning","text":"hm","providerOptions":{"anthropic":{"signature":"s"}}},)"
        R"({"type":"text","text":"first"},{"type":"text","text":"then","providerOptions":{"openai":{"itemId":"i"}}},)"
        R"({"type":"tool-call","toolCallId":"a","toolName":"t","input":{}})");
    // Another model can't read the record.
    EXPECT_EQ(
        replayed("[]", "other"),
        R"({"type":"text","text":"first\n\nthen"},{"type":"tool-call","toolCallId":"a","toolName":"t","input":{}})");
    // In order: a gap of one newline instead of two, a length past the end of the text, a call
    // named twice, provider options that are no object, an unknown type, and a record that is no
    // array.
    for (std::string_view bad : {
             R"([{"type":"text","offset":0,"length":5},{"type":"text","offset":6,"length":5}])",
             R"([{"type":"text","offset":0,"length":99}])",
             R"([{"type":"tool-call","toolCallId":"a"},{"type":"tool-call","toolCallId":"a"}])",
             R"([{"type":"reasoning","text":"x","providerOptions":{"openai":"x"}}])",
             R"([{"type":"image"}])",
             "{}",
         })
        EXPECT_EQ(replayed(bad), "InvalidProviderState") << bad;
}

}  // namespace
}  // namespace zelk::providers
