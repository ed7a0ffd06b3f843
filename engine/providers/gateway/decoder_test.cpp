/*
 * Runs hand-written gateway events through the decoder and checks both the finished reply and what
 * the sink was sent. decode does this for all the tests: it builds a call, feeds the events in
 * order, finishes, and returns the reply with the sink's events as one line of text. The tests
 * cover joined text and its replay record, tool calls in pieces, tools that the provider runs, and
 * how errors and stops combine.
 */
#include "engine/providers/gateway/decoder.h"

#include <gtest/gtest.h>

namespace zelk::providers {
namespace {

using Stop = ModelReply::Stop;
using Failure = ModelReply::Failure;

constexpr std::string_view kStop = R"({"type":"finish","finishReason":{"unified":"stop"}})";
constexpr std::string_view kError = R"({"type":"finish","finishReason":{"unified":"error"}})";

// What the sink saw: "text(x) start(id,name) args(x) done(id) result(id)".
struct Decoded {
    // message() reads through the reply, so it may be used only when the reply holds a value.
    ModelResult reply;
    std::string seen;
    const AssistantMessage& message() const { return reply->message; }
};

// Reasoning starts are not written down, so their absence from seen proves nothing. Every entry
// ends in a space, also the last, and the expected texts have to as well.
Decoded decode(std::initializer_list<std::string_view> events, const ModelRequest& request = {.model = "m"}) {
    using Kind = StreamEvent::Kind;
    std::string seen;
    std::function<void(const StreamEvent&)> sink = [&](const StreamEvent& event) {
        std::string text(event.text), id(event.call_id);
        if (event.kind == Kind::text_delta) seen += "text(" + text + ") ";
        if (event.kind == Kind::reasoning_delta) seen += "thought(" + text + ") ";
        if (event.kind == Kind::tool_call_started)
            seen += "start(" + id + "," + std::string(event.tool_name) + ") ";
        if (event.kind == Kind::tool_arguments_delta) seen += "args(" + text + ") ";
        if (event.kind == Kind::tool_call_done) seen += "done(" + id + ") ";
        if (event.kind == Kind::provider_tool_result) seen += "result(" + *event.call->provider_result + ") ";
    };
    ProviderRef provider;
    // The error texts below contain this word, and the tests expect it to come out as "****".
    std::vector<Secret> secrets{Secret("hush")};
    auto decoder = make_gateway_decoder({request, provider, sink, Cancel::never(), secrets});
    // Stops at the first event that the decoder refuses; finish then returns the error.
    for (std::string_view event : events)
        if (!decoder->add("data: " + std::string(event) + "\n\n")) break;
    // Braces evaluate from left to right, so finish runs before seen is copied, and anything it
    // might send would be included.
    return {decoder->finish(), seen};
}

// Two text parts, both items at the provider, with reasoning before them. The metadata comes
// partly at a part's start and partly at its end.
TEST(GatewayStream, PutsTextTogetherAndKeepsItsParts) {
    auto made = decode({
        R"({"type":"response-metadata","modelId":"other"})",
        R"({"type":"reasoning-start","id":"r"})",
        R"({"type":"reasoning-delta","id":"r","delta":"hm"})",
        R"({"type":"reasoning-end","id":"r","providerMetadata":{"openai":{"itemId":"ri"}}})",
        R"({"type":"text-start","id":"a","providerMetadata":{"openai":{"itemId":"1"}}})",
        R"({"type":"text-delta","id":"a","delta":"first"})",
        R"({"type":"text-end","id":"a","providerMetadata":{"openai":{"phase":"p"}}})",
        R"({"type":"text-start","id":"b","providerMetadata":{"openai":{"itemId":"2"}}})",
        R"({"type":"text-delta","id":"b","delta":"sec"})",
        R"({"type":"text-delta","id":"b","delta":"ond"})",
        R"({"type":"text-end","id":"b"})",
        R"({"type":"finish","finishReason":{"unified":"stop","raw":"end"},)"
        R"("usage":{"inputTokens":{"total":12,"cacheRead":3},"outputTokens":{"total":-1}},)"
        R"("providerMetadata":{"gateway":{"serviceTier":"fast","routing":{"finalProvider":"openai"}}}})",
    });
    ASSERT_TRUE(made.reply) << made.reply.error().error.name;
    // The empty line arrives as a delta of its own, just before the first text of the second part
    // and not at that part's start.
    EXPECT_EQ(made.seen, "thought(hm) text(first) text(\n\n) text(sec) text(ond) ");
    EXPECT_EQ(made.message().text, "first\n\nsecond");
    EXPECT_EQ(
        made.message().replay->parts_json,
        R"([{"type":"reasoning","text":"hm","providerOptions":{"openai":{"itemId":"ri"}}},)"
        R"({"type":"text","offset":0,"length":5,"providerOptions":{"openai":{"itemId":"1","phase":"p"}}},)"
        R"({"type":"text","offset":7,"length":6,"providerOptions":{"openai":{"itemId":"2"}}}])");
    // The output total of -1 is no unsigned number and stays unset.
    EXPECT_EQ(made.reply->usage, (UsageRecord{.input = 12, .cache_read = 3}));
    // The served model comes from the response, not from the request's "m", and the tier "fast" is
    // reported as "priority".
    EXPECT_EQ(made.reply->served_by + " " + made.reply->served_model + " " + made.reply->service_tier,
              "openai other priority");
    EXPECT_EQ(made.reply->stop_reason, Stop::stop);
}

TEST(GatewayStream, PairsThePiecesOfToolCalls) {
    // kCall has no input of its own, so the arguments can only come from the two deltas.
    constexpr std::string_view kStart = R"({"type":"tool-input-start","id":"c","toolName":"t"})",
                               kHalf = R"({"type":"tool-input-delta","id":"c","delta":"{\"a\":"})",
                               kRest = R"({"type":"tool-input-delta","id":"c","delta":"1}"})",
                               kEnd = R"({"type":"tool-input-end","id":"c"})",
                               kCall = R"({"type":"tool-call","toolCallId":"c","toolName":"t"})";
    auto made = decode({kStart, kHalf, kRest, kEnd, kCall, kStop});
    EXPECT_EQ(made.seen, R"(start(c,t) args({"a":) args(1}) done(c) )");
    ASSERT_EQ(made.message().tool_calls.size(), 1u);
    EXPECT_EQ(made.message().tool_calls[0].arguments_json, R"({"a":1})");
    EXPECT_FALSE(made.reply->result_defect);
    // The call comes while its input is still open: kEnd is missing, and kRest with it.
    EXPECT_EQ(decode({kStart, kHalf, kCall, kStop}).reply->result_defect,
              ProviderResultDefect::incomplete_streamed_input);
    // With neither pieces nor an input there is nothing to take arguments from.
    EXPECT_EQ(decode({kCall, kStop}).reply->result_defect, ProviderResultDefect::invalid_tool_input);

    // An id that an earlier turn used: the call gets a new one, from its first piece on.
    ModelRequest later{.model = "m"};
    AssistantMessage answer;
    answer.tool_calls = {{.id = "c", .name = "t", .arguments_json = "{}"}};
    // The earlier answer and its result both use "c", the id that the stream is about to send
    // again.
    later.messages = {answer, ToolResult{.call_id = "c"}};
    auto renamed = decode({kStart, kHalf, kRest, kEnd, kCall, kStop}, later);
    EXPECT_EQ(renamed.message().tool_calls[0].id, "zelk_call_1");
    // The sink must see the new id from the start event on, or its events wouldn't match the call
    // in the reply.
    EXPECT_TRUE(renamed.seen.starts_with("start(zelk_call_1,t)")) << renamed.seen;
    EXPECT_TRUE(renamed.seen.ends_with("done(zelk_call_1) ")) << renamed.seen;

    // The input is the text {"a": and so ends too early. The call is kept with {} as its
    // arguments, and the integrity field tells that they are not the model's.
    auto cut = decode({R"({"type":"tool-call","toolCallId":"x","toolName":"t","input":"{\"a\":"})", kStop});
    EXPECT_EQ(cut.message().tool_calls[0].arguments_json, "{}");
    EXPECT_EQ(cut.message().tool_calls[0].argument_integrity, ToolCall::Arguments::malformed_json);
}

TEST(GatewayStream, KeepsTheResultsOfToolsThatTheProviderRuns) {
    constexpr std::string_view
        kCall =
            R"({"type":"tool-call","toolCallId":"s","toolName":"search","input":{},"providerExecuted":true})",
        kEarly = R"({"type":"tool-result","toolCallId":"s","result":[1],"preliminary":true})",
        kLast = R"({"type":"tool-result","toolCallId":"s","result":[1, 2]})";
    auto made = decode({kCall, kEarly, kLast, kStop});
    // Only the last result is reported: the preliminary [1] leaves no trace, and a tool that the
    // provider runs gets no start, args or done. The result is written without the space that the
    // event had.
    EXPECT_EQ(made.seen, "result([1,2]) ");
    EXPECT_EQ(made.message().tool_calls[0].provider_result, "[1,2]");
    // Three ways to break the pairing: a second final result, a result before its call, and two
    // calls with one id.
    EXPECT_EQ(decode({kCall, kLast, kLast, kStop}).reply->result_defect,
              ProviderResultDefect::duplicate_result);
    EXPECT_EQ(decode({kLast, kCall, kStop}).reply->result_defect, ProviderResultDefect::unmatched);
    EXPECT_EQ(decode({kCall, kCall, kLast, kStop}).reply->result_defect, ProviderResultDefect::ambiguous);

    // Who asked for such a tool knows whose it is, also where the events don't say.
    const ModelRequest searching{
        .model = "m",
        .tool_choice = ModelRequest::ToolChoice::required,
        .body = R"({"tools":[{"type":"provider","id":"gateway.search","name":"search","args":{}}]})"};
    // The same call without providerExecuted, so the event doesn't tell who runs the tool.
    constexpr std::string_view kSilent =
        R"({"type":"tool-call","toolCallId":"s","toolName":"search","input":{}})";
    // The request must call a tool and offers none of its own, so "search" is read from its body
    // and the call counts as the provider's. The same events after a plain request are a defect.
    EXPECT_EQ(decode({kSilent, kLast, kStop}, searching).seen, "result([1,2]) ");
    EXPECT_EQ(decode({kSilent, kLast, kStop}).reply->result_defect,
              ProviderResultDefect::provenance_contradiction);
}

TEST(GatewayStream, TellsWhatErrorsComeTo) {
    // The events, and what the reply must then say: its stop, its failure and its error text. An
    // empty stop means that the reply has none.
    struct Case {
        std::initializer_list<std::string_view> events;
        std::optional<Stop> stop;
        Failure failure;
        std::string_view text;
    };
    // The two events carry their code in different places, one inside "error" and one at the top
    // level; both must be read.
    constexpr std::string_view
        kRate = R"({"type":"error","error":{"code":"rate_limit_exceeded","message":"slow, hush"}})",
        kServer = R"({"type":"error","code":"server_error","message":"oops"})";
    // kRate and kServer stand in both orders, to show that the worse error decides and not the
    // later one. kServer is followed once by an error finish and once by a normal one: the stop
    // differs, while the failure is none and the text is kept both times.
    for (const Case& c : {
             // The odd error has no code. Alone it gives a text but no stop and no failure; with
             // an error finish it becomes provider_error. An error finish alone is
             // response_failed, and an unknown finish word leaves the stop empty.
             Case{{kStop}, Stop::stop, Failure::none, ""},
             Case{{"[DONE]"}, {}, Failure::none, ""},
             Case{{kRate, kServer},
                  Stop::provider_error,
                  Failure::rate_limited,
                  "rate_limit_exceeded: slow, ****"},
             Case{{kServer, kRate},
                  Stop::provider_error,
                  Failure::rate_limited,
                  "rate_limit_exceeded: slow, ****"},
             Case{{kServer, kError}, Stop::provider_error, Failure::none, "server_error: oops"},
             Case{{kServer, kStop}, Stop::stop, Failure::none, "server_error: oops"},
             Case{{R"({"type":"error","statusCode":505})"}, Stop::provider_error, Failure::non_retryable, ""},
             Case{{R"({"type":"error","error":"odd"})"}, {}, Failure::none, "provider_error: odd"},
             Case{{R"({"type":"error","error":"odd"})", kError},
                  Stop::provider_error,
                  Failure::provider_error,
                  "provider_error: odd"},
             Case{{kError}, Stop::provider_error, Failure::response_failed, ""},
             Case{{R"({"type":"finish","finishReason":{"unified":"done"}})"}, {}, Failure::none, ""},
             Case{{R"({"type":"finish","finishReason":{"unified":"stop","raw":"gateway_stream_timeout"}})"},
                  Stop::stop,
                  Failure::stream_timeout,
                  ""},
             Case{{R"({"type":"error","code":"invalid_request_error","statusCode":400,)"
                   R"("message":"Output blocked by content filtering policy"})",
                   kError},
                  Stop::content_filter,
                  Failure::none,
                  "invalid_request_error: Output blocked by content filtering policy"},
         }) {
        auto made = decode(c.events);
        ASSERT_TRUE(made.reply) << made.reply.error().error.name;
        // The first event is printed to name the case, so a case needs at least one.
        EXPECT_EQ(made.reply->stop_reason, c.stop) << *c.events.begin();
        EXPECT_EQ(made.reply->failure, c.failure) << *c.events.begin();
        EXPECT_EQ(made.reply->error_text, c.text);
    }
    // Reads the error directly, so it is only for events that make the reply fail.
    auto failure = [](std::string_view event) {
        return std::string(decode({event}).reply.error().error.name);
    };
    EXPECT_EQ(failure("{cut"), "MalformedGatewaySseEvent");
    // The JSON is well formed except that it has the same key twice.
    EXPECT_EQ(failure(R"({"type":"a","type":"b"})"), "InvalidGatewaySseEvent");
    // 65 arrays inside one another. The name is the same for an invalid event and one that is too
    // deep.
    EXPECT_EQ(failure(std::string(65, '[') + std::string(65, ']')), "InvalidGatewaySseEvent");
}

}  // namespace
}  // namespace zelk::providers
