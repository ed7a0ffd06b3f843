#include <gtest/gtest.h>

#include <initializer_list>

#include "engine/providers/errors.h"
#include "engine/providers/wire/format.h"

namespace zelk::providers::wire {
namespace {

using config::Protocol;

ModelRequest request_with(std::string model = "m") {
    ModelRequest request;
    request.model = std::move(model);
    return request;
}

// What a caller sees of an answer, as one line: T text, R reasoning (R* its start), C a call, A its
// arguments; behind "=" the reply.
std::string decoded(Protocol protocol, std::string_view body, const ModelRequest& request, size_t piece) {
    std::string seen;
    auto sink = [&seen](const StreamEvent& event) {
        using enum StreamEvent::Kind;
        switch (event.kind) {
            case text_delta: seen.append("T:").append(event.text); break;
            case reasoning_started: seen += "R*"; break;
            case reasoning_delta: seen.append("R:").append(event.text); break;
            case tool_call_started:
                seen.append("C:").append(event.call_id).append("/").append(event.tool_name);
                break;
            case tool_arguments_delta: seen.append("A:").append(event.text); break;
            default: seen += "?";
        }
        seen += ' ';
    };
    const Secret secrets[] = {Secret("hush")};
    ProviderRef provider{.kind = ProviderKind::connection, .connection = "c"};
    std::function<void(const StreamEvent&)> function = sink;
    auto decoder = make_decoder(protocol, {request, provider, function, Cancel::never(), secrets});
    for (size_t at = 0; at < body.size() && decoder->add(body.substr(at, piece)); at += piece) {}
    ModelResult result = decoder->finish();
    if (!result) {
        seen.append("! ").append(result.error().error.name);
        if (result.error().error_class) seen.append(" ").append(class_word(*result.error().error_class));
        if (!result.error().details.empty()) seen.append(" ").append(result.error().details);
        return seen;
    }
    const ModelReply& reply = *result;
    seen += "=";
    if (!reply.message.text.empty()) seen += " " + reply.message.text;
    for (const ToolCall& call : reply.message.tool_calls)
        seen += " [" + (call.provisional_id.empty() ? "" : call.provisional_id + ">") + call.id + " " +
                call.name + " " + call.arguments_json + "]";
    static constexpr std::string_view kStops[] = {"stop", "length", "filter", "calls", "error", "other"};
    if (reply.stop_reason) seen.append(" ").append(kStops[static_cast<size_t>(*reply.stop_reason)]);
    if (reply.failure != ModelReply::Failure::none)
        seen += " failure" + std::to_string(static_cast<int>(reply.failure));
    if (!reply.error_text.empty()) seen += " \"" + reply.error_text + "\"";
    if (!reply.served_model.empty()) seen += " by " + reply.served_model;
    if (reply.message.replay) seen += " " + reply.message.replay->parts_json;
    for (const auto& count : {reply.usage.input, reply.usage.output, reply.usage.cache_read,
                              reply.usage.cache_write, reply.usage.reasoning})
        if (count) seen += " " + std::to_string(*count);
    return seen;
}

struct Case {
    std::initializer_list<std::string_view> events;
    std::string_view seen;
};

void check(Protocol protocol, std::initializer_list<Case> cases,
           const ModelRequest& request = request_with()) {
    for (const Case& c : cases) {
        std::string body = ": hello\r\n\r\n";
        for (std::string_view event : c.events) body.append("event: x\ndata: ").append(event).append("\n\n");
        for (size_t piece : {body.size(), size_t{1}})
            EXPECT_EQ(decoded(protocol, body, request, piece), c.seen);
    }
}

constexpr std::string_view kStart =
    R"({"type":"message_start","message":{"id":"r","model":"m-2026-01-01",)"
    R"("usage":{"input_tokens":10,"cache_read_input_tokens":90,"output_tokens":1}}})";
constexpr std::string_view kText =
    R"({"type":"content_block_start","index":0,"content_block":{"type":"text"}})";
constexpr std::string_view kHi =
    R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"Hi"}})";
constexpr std::string_view kEnd = R"({"type":"message_delta","delta":{"stop_reason":"end_turn"},)"
                                  R"("usage":{"output_tokens":7}})";
constexpr std::string_view kStop = R"({"type":"message_stop"})";
constexpr std::string_view kTool = R"({"type":"content_block_start","index":0,"content_block":)"
                                   R"({"type":"tool_use","id":"t1","name":"read","input":{"a":1}}})";
constexpr std::string_view kToolEnd = R"({"type":"message_delta","delta":{"stop_reason":"tool_use"}})";

TEST(MessagesDecoder, TurnsStreamsIntoReplies) {
    check(
        Protocol::messages,
        {{{R"({"type":"ping"})", kStart, kText, kHi, kEnd, kStop, "not read"}, "T:Hi = Hi stop 100 7 90"},
         {{kStart, kTool, kToolEnd, kStop}, "C:t1/read = [t1 read {\"a\":1}] calls 100 1 90"},
         {{kStart, kTool,
           R"({"type":"content_block_delta","index":0,"delta":{"type":"input_json_delta","partial_json":"{\"b\""}})",
           R"({"type":"content_block_delta","index":0,"delta":{"type":"input_json_delta","partial_json":":2}"}})",
           kToolEnd, kStop},
          "C:t1/read A:{\"b\" A::2} = [t1 read {\"b\":2}] calls 100 1 90"},
         {{kStart,
           R"({"type":"content_block_start","index":0,"content_block":{"type":"redacted_thinking","data":"x"}})",
           R"({"type":"content_block_start","index":1,"content_block":{"type":"thinking","thinking":""}})",
           R"({"type":"content_block_delta","index":1,"delta":{"type":"thinking_delta","thinking":"Hm"}})",
           R"({"type":"content_block_delta","index":1,"delta":{"type":"signature_delta","signature":"s"}})",
           kEnd, kStop},
          "R* R* R:Hm = stop [{\"type\":\"redacted_thinking\",\"data\":\"x\"},"
          "{\"type\":\"thinking\",\"thinking\":\"Hm\",\"signature\":\"s\"}] 100 7 90"},
         {{kStart, R"({"type":"error","error":{"type":"overloaded_error","message":"hush, busy"}})"},
          R"(! ProviderError server_error {"type":"error","error":{"type":"overloaded_error","message":"****, busy"}})"},
         {{kStart, kText, kHi, kEnd}, "T:Hi ! IncompleteStream"},
         {{kHi}, "! InvalidEvent"},
         {{kStart, kStart}, "! InvalidEvent"},
         {{kStart, kText, R"({"type":"content_block_stop","index":0})", kHi}, "! InvalidEvent"},
         {{kStart, R"({"type":"content_block_start","index":"0","content_block":{"type":"text"}})"},
          "! InvalidEvent"},
         {{kStart, kEnd, R"({"type":"message_delta","delta":{"stop_reason":"stop_sequence"}})"},
          "! InconsistentFinishReason"},
         {{kStart, kTool, kEnd, kStop}, "C:t1/read ! InconsistentFinishReason"},
         {{R"({"type":"ping","type":"ping"})"}, "! InvalidEvent"},
         {{R"({"type":"ping")"}, "! MalformedMessagesEvent"}});
}

TEST(MessagesDecoder, AnswersWithASchemaAreTheInputOfItsTool) {
    ModelRequest request = request_with();
    request.format_name = "read";
    request.format_schema = "{}";
    check(Protocol::messages,
          {{{kStart, kTool, kToolEnd, kStop}, "= {\"a\":1} stop 100 1 90"},
           {{kStart,
             R"({"type":"content_block_start","index":0,"content_block":{"type":"tool_use","name":"x"}})"},
            "! UnexpectedToolCall"}},
          request);
}

TEST(ChatDecoder, TurnsStreamsIntoReplies) {
    constexpr std::string_view kHel =
        R"({"id":"r","choices":[{"index":0,"delta":{"role":"assistant","content":"Hel"}}]})";
    constexpr std::string_view kLo =
        R"({"id":"r","choices":[{"index":0,"delta":{"content":"lo"},"finish_reason":"stop"}]})";
    constexpr std::string_view kUsage =
        R"({"choices":[],"usage":{"prompt_tokens":5,"completion_tokens":2,"total_tokens":9,"prompt_tokens_details":{"cached_tokens":4}}})";
    check(
        Protocol::chat_completions,
        {{{kHel, kLo, kUsage, "[DONE]", "not read"}, "T:Hel T:lo = Hello stop 5 4 4 2"},
         {{kHel, kLo}, "T:Hel T:lo = Hello stop"},
         {{kHel, "[DONE]"}, "T:Hel ! IncompleteStream"},
         {{kHel, R"({"id":"other","choices":[]})"}, "T:Hel ! ConflictingIdentity"},
         {{kHel, kLo, kHel}, "T:Hel T:lo ! InconsistentFinishReason"},
         {{R"({"choices":[{"index":0,"delta":{"reasoning":"Hm","tool_calls":[{"index":0,"id":"a","type":"function",)"
           R"("function":{"name":"read","arguments":"{\"x\""}}]}}]})",
           R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"function":{"arguments":":1}"}}]}}]})",
           R"({"choices":[{"index":0,"delta":{"reasoning_details":[{"k":1}]},"finish_reason":"tool_calls"}]})"},
          "R* R:Hm = [a read {\"x\":1}] calls "
          "{\"reasoning\":\"Hm\",\"reasoning_details\":[{\"k\":1}],\"_tool_call_ids\":[\"a\"]}"},
         {{R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":1,"function":{"name":"x"}}]},"finish_reason":"tool_calls"}]})"},
          "! InvalidToolName"},  // the call at 0 never came
         {{R"({"choices":[{"index":0,"delta":{"refusal":"no"},"finish_reason":"stop"}]})"}, "! Refused"},
         {{R"({"choices":[{"index":0,"delta":{},"finish_reason":"function_call"}]})"},
          "! InvalidFinishReason"},
         {{R"({"error":{"message":"hush"}})"}, R"(! ProviderError {"error":{"message":"****"}})"},
         {{R"({"error":{"message":"busy","code":502}})"},
          R"(! ProviderError bad_gateway {"error":{"message":"busy","code":502}})"},
         {{R"({"error":{"message":"long","type":"invalid_request_error","code":"context_length_exceeded"}})"},
          R"(! ProviderError invalid_request {"error":{"message":"long","type":"invalid_request_error","code":"context_length_exceeded"}})"},
         {{"x"}, "! MalformedChatCompletionsChunk"},
         {{R"([1])"}, "! InvalidChunk"}});
}

TEST(ResponsesDecoder, TurnsStreamsIntoReplies) {
    constexpr std::string_view kHel =
        R"({"type":"response.output_text.delta","output_index":0,"delta":"Hel"})";
    constexpr std::string_view kWorld =
        R"({"type":"response.output_text.delta","output_index":1,"delta":"abc"})";
    constexpr std::string_view kCompleted = R"({"type":"response.completed","response":{"model":"n"}})";
    constexpr std::string_view kCall = R"({"type":"response.output_item.added","output_index":0,"item":)"
                                       R"({"type":"function_call","id":"fc","call_id":"a","name":"read"}})";
    check(
        Protocol::responses,
        {{{kHel, R"({"type":"response.output_text.done","output_index":0,"text":"Hello"})", kWorld,
           R"({"type":"response.completed","response":{"id":"r","status":"completed","output":[{"type":"message","phase":)"
           R"("commentary","content":[{"type":"output_text","text":"Hello"}]}],"usage":{"input_tokens":-1,)"
           R"("output_tokens":3,"output_tokens_details":{"reasoning_tokens":2}}}})",
           "not read"},
          "T:Hel T:lo T:\n\n T:abc = Hello\n\nabc stop [{\"type\":\"message\",\"offset\":0,\"length\":5,"
          "\"phase\":\"commentary\"},{\"type\":\"message\",\"offset\":7,\"length\":3}] 3 2"},
         {{kHel, kCompleted}, "T:Hel = Hel stop by n"},
         {{kHel, R"({"type":"response.output_text.done","text":"Help"})",
           R"({"type":"response.output_text.done","text":"Hello"})"},
          "T:Hel T:p ! ResponsesTextConflict"},
         {{kWorld, kHel}, "T:abc ! ResponsesTextConflict"},
         {{R"({"type":"response.output_item.added","output_index":0,"item":{"type":"reasoning","id":"i"}})",
           kHel},
          "R* ! ResponsesOutputItemConflict"},
         {{R"({"type":"response.output_item.done","output_index":0,"item":{"type":"reasoning","encrypted_content":"e"}})",
           R"({"type":"response.output_text.delta","output_index":1,"delta":"x"})", kCompleted},
          "T:x = x stop by n [{\"type\":\"reasoning\",\"encrypted_content\":\"e\"}]"},
         {{kCall,
           R"({"type":"response.function_call_arguments.delta","output_index":0,"item_id":"fc","delta":"{\"x\":"})",
           R"({"type":"response.function_call_arguments.done","output_index":0,"arguments":"{\"x\":1}"})",
           R"({"type":"response.output_item.done","output_index":0,"item":{"type":"function_call","arguments":"{ \"x\": 1 }"}})",
           kCompleted},
          "C:a/read A:{\"x\": A:1} = [a read {\"x\":1}] calls by n"},
         {{kCall,
           R"({"type":"response.output_item.done","output_index":0,"item":{"type":"function_call","name":"write"}})"},
          "C:a/read ! ResponsesToolCallConflict"},
         {{R"({"type":"response.incomplete","response":{"incomplete_details":{"reason":"max_output_tokens"}}})"},
          "= length"},
         {{R"({"type":"response.failed","response":{"error":{"code":"rate_limit_exceeded","message":"hush"}}})"},
          "= error failure2 \"rate_limit_exceeded: ****\""},
         {{R"({"type":"error"})"}, "= error failure1 \"provider_error: Provider response failed\""},
         {{R"({"type":"response.completed","response":{"status":"failed"}})"}, "! InvalidResponsesEvent"},
         {{kHel, "[DONE]"}, "T:Hel ! ResponsesStreamIncomplete"},
         {{"x"}, "! MalformedResponsesEvent"}});
}

TEST(Decoders, HostileAnswersEndInNamedFailures) {
    ModelRequest request = request_with();
    auto run = [&](Protocol protocol, const std::string& body) {
        return decoded(protocol, body, request, 65536);
    };
    std::string deep = "data: " + std::string(100'000, '[') + "\n\n";
    EXPECT_EQ(run(Protocol::messages, deep), "! JsonTooDeep");
    EXPECT_EQ(run(Protocol::responses, deep), "! InvalidResponsesEvent");
    EXPECT_EQ(run(Protocol::messages, "data: " + std::string(2 << 20, 'x')), "! EventTooLarge");
    EXPECT_EQ(run(Protocol::responses, "data: " + std::string(2 << 20, 'x')), "! ResponsesEventTooLarge");
    std::string pings;
    for (int i = 0; i <= 100'000; ++i) pings += "data: {\"type\":\"ping\"}\n\n";
    EXPECT_EQ(run(Protocol::messages, pings), "! TooManyEvents");
    std::string call =
        R"({"type":"content_block_start","index":0,"content_block":{"type":"tool_use","id":")" +
        std::string(300, 'x') + R"(","name":"read"}})";
    check(Protocol::messages,
          {{{kStart, call, kToolEnd, kStop}, "C:zelk_call_1/read = [zelk_call_1 read {}] calls 100 1 90"}});
}

}  // namespace
}  // namespace zelk::providers::wire
