/*
 * Checks the Messages, Chat, Responses and Gemini decoders by running whole streams through them
 * and comparing one line of text, which holds what the sink saw and how the answer ended. check()
 * wraps the events of a Case as an event stream; decoded() drives a new decoder over it, with
 * add() until it returns false and then finish() once. The tables mix answers that succeed with
 * answers that must fail under a given name, and the constants above them are events that the rows
 * combine. Further tests build large bodies in code to reach the limits.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <initializer_list>

#include "engine/providers/errors.h"
#include "engine/providers/wire/format.h"
#include "engine/providers/wire/gemini_decoder.h"
#include "engine/providers/wire/responses_decoder.h"

namespace zelk::providers::wire {
namespace {

using config::Protocol;

// There are no messages, so no earlier call can be repeated. The model decides the "by" part of
// the line: "m-2026-01-01" counts as "m" and prints nothing, "n" prints "by n".
ModelRequest request_with(std::string model = "m") {
    ModelRequest request;
    request.model = std::move(model);
    return request;
}

// What a caller sees of an answer, as one line: T text, R reasoning (R* its start), C a call, A its
// arguments; behind "=" the reply.
using Make = std::function<std::unique_ptr<Decoder>(const StreamCall&)>;

Make of(Protocol protocol) {
    return [protocol](const StreamCall& call) { return make_decoder(protocol, call); };
}

// `piece` must not be 0, or the loop would never move on. A failure is written behind the events
// already seen, so a row also fixes what had reached the caller before the break.
std::string decoded(const Make& make, std::string_view body, const ModelRequest& request, size_t piece) {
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
    // Error messages in the tables contain this word, which has to come out as "****".
    const Secret secrets[] = {Secret("hush")};
    ProviderRef provider{.kind = ProviderKind::connection, .connection = "c"};
    // StreamCall refers to the function, so it needs a name that lives as long as the decoder. A
    // temporary made from the lambda would be gone before the first add().
    std::function<void(const StreamEvent&)> function = sink;
    auto decoder = make({request, provider, function, Cancel::never(), secrets});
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
    // Indexed by the value of stop_reason, so the words have to stand in the enum's order.
    static constexpr std::string_view kStops[] = {"stop", "length", "filter", "calls", "error", "other"};
    if (reply.stop_reason) seen.append(" ").append(kStops[static_cast<size_t>(*reply.stop_reason)]);
    if (reply.failure != ModelReply::Failure::none)
        seen += " failure" + std::to_string(static_cast<int>(reply.failure));
    if (!reply.error_text.empty()) seen += " \"" + reply.error_text + "\"";
    if (!reply.served_model.empty()) seen += " by " + reply.served_model;
    if (reply.message.replay) seen += " " + reply.message.replay->parts_json;
    // Absent counts leave no mark. "100 7 90" is input, output and cache_read, while "3 2" in the
    // Responses table is output and reasoning, because its input of -1 was dropped.
    for (const auto& count : {reply.usage.input, reply.usage.output, reply.usage.cache_read,
                              reply.usage.cache_write, reply.usage.reasoning})
        if (count) seen += " " + std::to_string(*count);
    return seen;
}

// Holds views only, so the texts behind them must live until check() returns.
struct Case {
    std::initializer_list<std::string_view> events;
    std::string_view seen;
};

void check(const Make& make, std::initializer_list<Case> cases,
           const ModelRequest& request = request_with()) {
    for (const Case& c : cases) {
        // A comment line with CRLF ends, then events with LF ends and a name that the decoder does
        // not look at. None of this may show in the result.
        std::string body = ": hello\r\n\r\n";
        for (std::string_view event : c.events) body.append("event: x\ndata: ").append(event).append("\n\n");
        // Once whole and once byte by byte: where the body is cut must not change the result. The
        // comment line keeps the size above 0 even for a case without events.
        for (size_t piece : {body.size(), size_t{1}}) EXPECT_EQ(decoded(make, body, request, piece), c.seen);
    }
}
void check(Protocol protocol, std::initializer_list<Case> cases,
           const ModelRequest& request = request_with()) {
    check(of(protocol), cases, request);
}

// Input comes in two parts, 10 plus 90 from the cache, and the reply counts 100. The output of 1
// is replaced by the 7 of kEnd; kToolEnd has no usage, so 1 stays.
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
// This input counts only if no argument deltas follow. Alone it gives {"a":1}; with the deltas
// {"b" and :2} the call has {"b":2} and nothing of the first input.
constexpr std::string_view kTool = R"({"type":"content_block_start","index":0,"content_block":)"
                                   R"({"type":"tool_use","id":"t1","name":"read","input":{"a":1}}})";
constexpr std::string_view kToolEnd = R"({"type":"message_delta","delta":{"stop_reason":"tool_use"}})";

TEST(MessagesDecoder, TurnsStreamsIntoReplies) {
    // "not read" is no JSON and would fail, so the first row proves that message_stop ends the
    // reading. Without it the answer is incomplete, even with a stop reason. A block needs a start
    // before its deltas, takes none after its stop and has a number as index. The stop reason must
    // fit the content and may not change: a tool call with end_turn fails, and so does end_turn
    // followed by stop_sequence.
    check(
        Protocol::messages,
        {{{R"({"type":"ping"})", kStart, kText, kHi, kEnd, kStop, "not read"}, "T:Hi = Hi stop 100 7 90"},
         {{kStart, kTool, kToolEnd, kStop}, "C:t1/read = [t1 read {\"a\":1}] calls 100 1 90"},
         {{kStart, kTool,
           R"({"type":"content_block_delta","index":0,"delta":{"type":"input_json_delta","partial_json":"{\"b\""}})",
           R"({"type":"content_block_delta","index":0,"delta":{"type":"input_json_delta","partial_json":":2}"}})",
           kToolEnd, kStop},
          "C:t1/read A:{\"b\" A::2} = [t1 read {\"b\":2}] calls 100 1 90"},
         // Half an emoji: a strict provider would refuse it in every later request.
         {{kStart, kTool,
           R"({"type":"content_block_delta","index":0,"delta":{"type":"input_json_delta","partial_json":"{\"b\":\"\\ud83d\"}"}})",
           kToolEnd, kStop},
          R"(C:t1/read A:{"b":"\ud83d"} = [t1 read {"b":"\ufffd"}] calls 100 1 90)"},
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

// With a schema in the request, a call of the tool named by format_name is the answer itself: its
// input becomes the text, tool_use turns into stop, and the sink sees no call. A call under
// another name, here "x", is a failure.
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

// The class of an error can come from a number (502), a code or a type; an error with none of them
// prints no class. [1] is well-formed JSON but no object, so it is an invalid chunk and not a
// malformed one.
TEST(ChatDecoder, TurnsStreamsIntoReplies) {
    constexpr std::string_view kHel =
        R"({"id":"r","choices":[{"index":0,"delta":{"role":"assistant","content":"Hel"}}]})";
    constexpr std::string_view kLo =
        R"({"id":"r","choices":[{"index":0,"delta":{"content":"lo"},"finish_reason":"stop"}]})";
    // Has no id and no choices, and must still be taken after the finish reason. The output is
    // expected as 4, which is the total of 9 less the prompt's 5, and not as the 2 of
    // completion_tokens.
    constexpr std::string_view kUsage =
        R"({"choices":[],"usage":{"prompt_tokens":5,"completion_tokens":2,"total_tokens":9,"prompt_tokens_details":{"cached_tokens":4}}})";
    // A finish reason does not end the reading, since usage may follow; [DONE] or the end of the
    // body does. More text behind it fails, but an empty delta passes. Without a finish reason
    // even [DONE] leaves the answer incomplete. Calls don't reach the sink: their parts, {"x" and
    // :1}, are joined for the reply. Where a call came, stop is read as calls.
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
         {{R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":0,"id":"a","function":{"name":"read","arguments":"{}"}}]}}]})",
           R"({"choices":[{"index":0,"delta":{},"finish_reason":"stop"}]})",
           R"({"choices":[{"index":0,"delta":{"role":"assistant","content":""}}]})"},
          "= [a read {}] calls"},  // as local servers end a call
         {{R"({"choices":[{"index":0,"delta":{"tool_calls":[{"index":1,"function":{"name":"x"}}]},"finish_reason":"tool_calls"}]})"},
          "! InvalidToolName"},  // the call at 0 never came
         {{R"({"choices":[{"index":0,"delta":{"refusal":"no"},"finish_reason":"stop"}]})"}, "! Refused"},
         {{R"({"choices":[{"index":0,"delta":{},"finish_reason":"function_call"}]})"},
          "! InvalidFinishReason"},
         {{R"({"error":{"message":"hush"}})"}, R"(! ProviderError {"error":{"message":"****"}})"},
         {{R"({"error":{"message":"busy","code":502}})"},
          R"(! ProviderError bad_gateway {"error":{"message":"busy","code":502}})"},
         {{R"({"error":{"message":"gone","code":"server_error"}})"},
          R"(! ProviderError server_error {"error":{"message":"gone","code":"server_error"}})"},
         {{R"({"error":{"message":"busy","type":"overloaded_error"}})"},
          R"(! ProviderError server_error {"error":{"message":"busy","type":"overloaded_error"}})"},
         {{R"({"error":{"message":"long","type":"invalid_request_error","code":"context_length_exceeded"}})"},
          R"(! ProviderError invalid_request {"error":{"message":"long","type":"invalid_request_error","code":"context_length_exceeded"}})"},
         {{"x"}, "! MalformedChatCompletionsChunk"},
         {{R"([1])"}, "! InvalidChunk"}});
}

// A failure that the provider reports gives a reply here, with stop reason error, a failure kind
// and a masked text; the tables of the other formats expect ProviderError. Reasoning that comes
// only as a finished item sends no R* but still gets into the replay.
TEST(ResponsesDecoder, TurnsStreamsIntoReplies) {
    constexpr std::string_view kHel =
        R"({"type":"response.output_text.delta","output_index":0,"delta":"Hel"})";
    // Behind output 0 this starts a second message: the sink gets an empty line first, and the
    // replay has it at offset 7, which is 5 for "Hello" plus 2 for the line breaks.
    constexpr std::string_view kWorld =
        R"({"type":"response.output_text.delta","output_index":1,"delta":"abc"})";
    constexpr std::string_view kCompleted = R"({"type":"response.completed","response":{"model":"n"}})";
    constexpr std::string_view kCall = R"({"type":"response.output_item.added","output_index":0,"item":)"
                                       R"({"type":"function_call","id":"fc","call_id":"a","name":"read"}})";
    // The same text can come in deltas and again as a whole, and only what is new is sent on:
    // after "Hel", a done text of "Hello" sends "lo". A whole that does not continue what was sent
    // is a conflict, as "Hello" after "Help", because the sink already has the earlier text.
    // Arguments that differ only in spacing are accepted, and the earlier form stays.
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

TEST(ResponsesDecoder, NamesItsFailuresAsTheProviderWants) {
    // Static because the decoder keeps references to its limits and words and lives on after the
    // lambda that makes it has returned.
    static constexpr StreamLimits limits{.event_bytes = 200,
                                         .stream_bytes = 2000,
                                         .text_bytes = 9,
                                         .arguments_bytes = 4,
                                         .id_bytes = 9,
                                         .calls = 1};
    static constexpr StreamWords words{.malformed = "Malformed",
                                       .invalid = "Invalid",
                                       .incomplete = "Incomplete",
                                       .over_limit = "Limit",
                                       .too_many_calls = "Calls",
                                       .arguments_too_large = "Arguments"};
    // Doubled braces print single ones; the two {} take index and arguments. There is no call_id,
    // so the first call gets the id zelk_call_1.
    auto call = [](int index, std::string_view arguments) {
        return fmt::format(
            R"({{"type":"response.output_item.added","output_index":{},"item":{{"type":"function_call",)"
            R"("name":"read","arguments":"{}"}}}})",
            index, arguments);
    };
    const std::string first = call(0, ""), second = call(1, ""), long_one = call(0, "12345");
    // Each limit is passed by a little: "ten letters" has 11 bytes where 9 may come, the second
    // call is one too many, "12345" has 5 bytes against 4. The events stay below 200 bytes, so the
    // event limit does not strike first. The last row has no events and is incomplete.
    check([](const StreamCall& of) { return make_responses_decoder(of, limits, words); },
          {{{R"({"type":"response.output_text.delta","delta":"ten letters"})"}, "! Limit"},
           {{first, second}, "C:zelk_call_1/read ! Calls"},
           {{long_one}, "! Arguments"},
           {{"{"}, "! Malformed"},
           {{}, "! Incomplete"}});
}

constexpr std::string_view kCreated = R"({"event_type":"interaction.created","interaction":{"id":"i"}})";
// The step brings "Hm" with its start, and it is sent at once. A later delta adds "m", and the
// replay holds the joined "Hmm".
constexpr std::string_view kThought =
    R"({"event_type":"step.start","index":0,"step":{"type":"thought","summary":[{"type":"text","text":"Hm"}]}})";
constexpr std::string_view kSignature =
    R"({"event_type":"step.delta","index":0,"delta":{"type":"thought_signature","signature":"s"}})";
constexpr std::string_view kOutput =
    R"({"event_type":"step.start","index":0,"step":{"type":"model_output","content":[{"type":"text","text":"Hi"}]}})";
// The arguments {} stand if no delta follows; a delta of {"x":1} takes their place.
constexpr std::string_view kFunction =
    R"({"event_type":"step.start","index":0,"step":{"type":"function_call","id":"a","name":"read","arguments":{}}})";
std::string ended(std::string_view status, std::string_view usage = "{}") {
    return fmt::format(
        R"({{"event_type":"interaction.completed","interaction":{{"id":"i","status":"{}","usage":{}}}}})",
        status, usage);
}

TEST(GeminiDecoder, TurnsStreamsIntoReplies) {
    // A count may be a string, so "9" is 9. Output includes the thoughts: 100 + 40 = 140, and the
    // 40 shows again as reasoning. A cached count of -1 is left out, while an input of -1 makes
    // the event invalid.
    const std::string completed = ended("completed"), wants_tools = ended("requires_action"),
                      counted = ended("completed", R"({"total_input_tokens":"9","total_output_tokens":100,)"
                                                   R"("total_thought_tokens":40,"total_cached_tokens":-1})"),
                      negative = ended("completed", R"({"total_input_tokens":-1})"), odd = ended("tired"),
                      failed = ended("failed");
    // interaction.completed does not end the reading, so a second one is still seen and refused;
    // without any, even [DONE] leaves the answer incomplete. Steps come after kCreated, start at
    // index 0 and take no deltas once stopped. Status and content must agree both ways:
    // requires_action without a call fails, and so does completed with one, which the Chat decoder
    // would read as calls.
    check(
        make_gemini_decoder,
        {{{kCreated, kThought,
           R"({"event_type":"step.delta","index":0,"delta":{"type":"thought_summary","content":{"type":"image"}}})",
           R"({"event_type":"step.delta","index":0,"delta":{"type":"thought_summary","content":{"type":"text","text":"m"}}})",
           kSignature, R"({"event_type":"step.stop","index":0})", R"({"event_type":"heartbeat"})",
           R"({"event_type":"step.start","index":1,"step":{"type":"model_output"}})",
           R"({"event_type":"step.delta","index":1,"delta":{"type":"text","text":"Hi"}})", counted, "[DONE]",
           "not read"},
          "R* R:Hm R:m T:Hi = Hi stop "
          R"([{"type":"thought","signature":"s","summary":[{"type":"text","text":"Hmm"}]}] 9 140 40)"},
         {{kCreated, kOutput, completed}, "T:Hi = Hi stop"},  // some leave out the end mark
         {{kCreated, kFunction,
           R"({"event_type":"step.delta","index":0,"delta":{"type":"arguments_delta","arguments":"{\"x\":1}"}})",
           R"({"event_type":"step.stop","index":0})", wants_tools},
          "C:a/read A:{\"x\":1} = [a read {\"x\":1}] calls"},
         {{kCreated, kFunction, wants_tools}, "C:a/read = [a read {}] calls"},
         {{kCreated, kOutput, "[DONE]"}, "T:Hi ! IncompleteStream"},
         {{kCreated, kOutput}, "T:Hi ! IncompleteStream"},
         {{kOutput}, "! InvalidEvent"},
         {{kCreated, R"({"event_type":"step.start","index":1,"step":{"type":"thought"}})"}, "! InvalidEvent"},
         {{kCreated, kThought, R"({"event_type":"step.stop","index":0})", kSignature},
          "R* R:Hm ! InvalidEvent"},
         {{kCreated, kOutput, kSignature}, "T:Hi ! InvalidEvent"},
         {{kCreated, wants_tools}, "! InconsistentFinishReason"},
         {{kCreated, kFunction, completed}, "C:a/read ! InconsistentFinishReason"},
         {{kCreated, completed, completed}, "! InvalidEvent"},
         {{kCreated, negative}, "! InvalidEvent"},
         {{kCreated, odd}, "! InvalidFinishReason"},
         {{kCreated,
           R"({"event_type":"interaction.completed","interaction":{"id":"other","status":"completed"}})"},
          "! ConflictingIdentity"},
         {{kCreated, failed},
          R"(! ProviderError provider_error {"event_type":"interaction.completed","interaction":{"id":"i","status":"failed","usage":{}}})"},
         {{kCreated, R"({"event_type":"error","error":{"code":"resource_exhausted","message":"hush"}})"},
          R"(! ProviderError rate_limited {"event_type":"error","error":{"code":"resource_exhausted","message":"****"}})"},
         {{"{"}, "! MalformedInteractionsEvent"}});
}

TEST(GeminiDecoder, TakesNoMoreThanItsLimits) {
    std::string steps = "data: " + std::string(kCreated) + "\n\n";
    // Indexes 0 to 1024 make 1025 steps. The unknown type shows nothing to the sink, yet the steps
    // count, and they are far too few to reach the limit on events.
    for (int i = 0; i <= 1024; ++i)
        steps += fmt::format(
            "data: {{\"event_type\":\"step.start\",\"index\":{},\"step\":{{\"type\":\"x\"}}}}\n\n", i);
    EXPECT_EQ(decoded(make_gemini_decoder, steps, request_with(), 65536), "! TooManySteps");

    std::string flood = "data: " + std::string(kCreated) + "\n\n";  // each event is small enough
    // Just under the 1 MiB that one event may have, so only the sum can fail: the 34th heartbeat
    // takes it over 32 MiB.
    const std::string heartbeat =
        "data: {\"event_type\":\"heartbeat\",\"x\":\"" + std::string(1'000'000, 'x') + "\"}\n\n";
    while (flood.size() < (33u << 20)) flood += heartbeat;
    EXPECT_EQ(decoded(make_gemini_decoder, flood, request_with(), 65536), "! StreamTooLarge");
}

TEST(Decoders, HostileAnswersEndInNamedFailures) {
    ModelRequest request = request_with();
    auto run = [&](Protocol protocol, const std::string& body) {
        return decoded(of(protocol), body, request, 65536);
    };
    // Far more than the 64 levels allowed. Responses reports this under the name of an invalid
    // event, Messages under the default name.
    std::string deep = "data: " + std::string(100'000, '[') + "\n\n";
    EXPECT_EQ(run(Protocol::messages, deep), "! JsonTooDeep");
    EXPECT_EQ(run(Protocol::responses, deep), "! InvalidResponsesEvent");
    // No empty line ends this event, so it has to be refused while it still grows, at 1 MiB of its
    // 2.
    EXPECT_EQ(run(Protocol::messages, "data: " + std::string(2 << 20, 'x')), "! EventTooLarge");
    EXPECT_EQ(run(Protocol::responses, "data: " + std::string(2 << 20, 'x')), "! ResponsesEventTooLarge");
    std::string pings;
    // `<=` makes 100'001 events, one more than the limit.
    for (int i = 0; i <= 100'000; ++i) pings += "data: {\"type\":\"ping\"}\n\n";
    EXPECT_EQ(run(Protocol::messages, pings), "! TooManyEvents");
    // An id of 300 bytes is over the 256 allowed, but that is no failure: the call gets a made-up
    // id, the same in the stream and in the reply.
    std::string call =
        R"({"type":"content_block_start","index":0,"content_block":{"type":"tool_use","id":")" +
        std::string(300, 'x') + R"(","name":"read"}})";
    check(Protocol::messages,
          {{{kStart, call, kToolEnd, kStop}, "C:zelk_call_1/read = [zelk_call_1 read {}] calls 100 1 90"}});
}

}  // namespace
}  // namespace zelk::providers::wire
