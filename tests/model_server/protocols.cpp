/*
 * Translates between five wire protocols and the one form in which the model server thinks. A
 * request's path gives the protocol, read_model_request turns its JSON into a ModelRequest, and
 * speak turns a ModelAnswer back into that protocol's stream of events. The streams are built
 * alike: reasoning, text, calls, perhaps an error, and closing events only if the answer ends
 * whole. Refusals and lists of models are made here as complete bodies, without a stream. Most
 * JSON is written as fmt formats, where a brace is doubled, but some pieces are plain strings with
 * single ones.
 */
#include "tests/model_server/protocols.h"

#include <fmt/format.h>

#include "base/json/json.h"
#include "base/json/writer.h"

namespace zelk::test {
namespace {

using json::quoted;
using Protocol = ModelRequest::Protocol;

// The text of a value that is a string, a part with a text, or a list of such parts.
std::string text_of(json::Value value) {
    if (value.is(json::Kind::string)) return std::string(value.text());
    if (value.is(json::Kind::object)) {
        // The first key that is there decides, even if its text is empty. So
        // {"type":"text","value":"out"} gives "out", and a list under "content" is read by the
        // same function again.
        for (const char* key : {"text", "value", "reason", "content", "output"})
            if (value[key]) return text_of(value[key]);
    }
    // Numbers, null and objects with none of these keys end up here as an empty text.
    std::string all;
    if (value.is(json::Kind::array))
        for (json::Value part : value.items()) {
            // Parts without text, such as images, leave no blank line: "a", an image and "b" give
            // "a", a line break and "b".
            std::string text = text_of(part);
            if (!all.empty() && !text.empty()) all += "\n";
            all += text;
        }
    return all;
}

// One event after another, with the pieces of long texts cut between characters.
class Speaker {
public:
    Speaker(const ModelRequest& request, const ModelAnswer& answer,
            const std::function<bool(std::string_view)>& event)
        : request_(request), answer_(answer), event_(event) {}

    void speak() {
        switch (request_.protocol) {
            case Protocol::gateway: return gateway();
            case Protocol::responses: return responses();
            case Protocol::chat: return chat();
            case Protocol::messages: return messages();
            case Protocol::gemini: return gemini();
        }
    }

private:
    template <typename... Args>
    void say(fmt::format_string<Args...> format, Args&&... args) {
        // Once the receiver has returned false, nothing more is formatted or sent, so the methods
        // below can run to their end without asking.
        if (going_) going_ = event_(fmt::format(format, std::forward<Args>(args)...));
    }
    // `format` has one place: the piece, as a JSON string.
    void say_pieces(std::string_view text, std::string_view before, std::string_view after) {
        while (going_ && !text.empty()) {
            // At least one byte, or a piece_bytes of 0 would loop forever. The next line then
            // takes in the UTF-8 continuation bytes that follow: with 3 bytes, "Grüße" would be
            // cut inside the ü, so the first piece becomes the 4 bytes of "Grü".
            size_t size = std::min(std::max<size_t>(answer_.piece_bytes, 1), text.size());
            while (size < text.size() && (text[size] & 0xc0) == 0x80) ++size;
            // `before` and `after` are arguments here, not formats, so they must already hold
            // their final JSON with single braces.
            going_ = event_(fmt::format("{}{}{}", before, quoted(text.substr(0, size)), after));
            text.remove_prefix(size);
        }
    }
    bool finished() {  // whether the closing events follow
        // A stream that is cut, broken or silent just lacks its ending, and so does one with an
        // error event. A `finish` of "error" is different: that stream closes normally and gives
        // the error as its reason.
        return going_ && answer_.end == ModelAnswer::End::whole && answer_.error_code.empty();
    }
    // An explicit finish wins over the calls: "length" with two calls is still reported as length.
    // Any word but these three is treated like an empty one.
    std::string reason(const char* stop, const char* calls, const char* length, const char* filter,
                       const char* error) const {
        if (answer_.finish == "length") return length;
        if (answer_.finish == "content-filter") return filter;
        if (answer_.finish == "error") return error;
        return answer_.calls.empty() ? stop : calls;
    }

    // Reasoning and text are framed by a start and an end with the same id. An empty one is left
    // out, frame and all.
    void gateway() {
        say(R"({{"type":"response-metadata","modelId":{}}})", quoted(request_.model));
        if (!answer_.reasoning.empty()) {
            say(R"({{"type":"reasoning-start","id":"r1"}})");
            say_pieces(answer_.reasoning, R"({"type":"reasoning-delta","id":"r1","delta":)", "}");
            say(R"({{"type":"reasoning-end","id":"r1"}})");
        }
        if (!answer_.text.empty()) {
            say(R"({{"type":"text-start","id":"t1"}})");
            say_pieces(answer_.text, R"({"type":"text-delta","id":"t1","delta":)", "}");
            say(R"({{"type":"text-end","id":"t1"}})");
        }
        for (const ModelCall& call : answer_.calls) {
            say(R"({{"type":"tool-input-start","id":{},"toolName":{}}})", quoted(call.id), quoted(call.name));
            say_pieces(call.arguments,
                       R"({"type":"tool-input-delta","id":)" + quoted(call.id) + R"(,"delta":)", "}");
            say(R"({{"type":"tool-input-end","id":{}}})", quoted(call.id));
            // After the pieces the arguments come once more as a whole, and as a JSON string
            // rather than an object: {"a":1} is sent as "{\"a\":1}". The providerExecuted mark
            // says that the gateway ran the tool itself.
            say(R"({{"type":"tool-call","toolCallId":{},"toolName":{},"input":{}{}}})", quoted(call.id),
                quoted(call.name), quoted(call.arguments),
                call.result.empty() ? "" : R"(,"providerExecuted":true)");
            // The result goes in unquoted, so it has to be valid JSON of its own.
            if (!call.result.empty())
                say(R"({{"type":"tool-result","toolCallId":{},"result":{}}})", quoted(call.id), call.result);
        }
        // The code also serves as the message. As finished() is false from here on, no finish
        // event follows it.
        if (!answer_.error_code.empty())
            say(R"({{"type":"error","code":{0},"message":{0}}})", quoted(answer_.error_code));
        if (!finished()) return;
        const auto& usage = answer_.usage;
        std::string why = reason("stop", "tool-calls", "length", "content-filter", "error");
        say(R"({{"type":"finish","finishReason":{{"unified":"{0}","raw":"{0}"}},"usage":{{"inputTokens":)"
            R"({{"total":{1},"cacheRead":{2}}},"outputTokens":{{"total":{3},"reasoning":{4}}}}}}})",
            why, usage.input, usage.cached, usage.output, usage.reasoning);
        say("[DONE]");
    }

    void responses() {
        std::string output;
        int index = 0;
        // The events of one item share its index, and only this step moves on to the next. It also
        // collects the finished items, because the closing event repeats them all.
        auto item_done = [&](const std::string& item) {
            say(R"({{"type":"response.output_item.done","output_index":{},"item":{}}})", index++, item);
            output += (output.empty() ? "" : ",") + item;
        };
        say(R"({{"type":"response.created","response":{{"id":"resp_1","status":"in_progress"}}}})");
        if (!answer_.reasoning.empty()) {
            say(R"({{"type":"response.output_item.added","output_index":{},"item":{{"type":"reasoning","id":"rs_1",)"
                R"("summary":[]}}}})",
                index);
            // The index is formatted into the prefix beforehand, since say_pieces fills in nothing
            // but the piece.
            say_pieces(answer_.reasoning,
                       fmt::format(R"({{"type":"response.reasoning_summary_text.delta","item_id":"rs_1",)"
                                   R"("output_index":{},"summary_index":0,"delta":)",
                                   index),
                       "}");
            item_done(fmt::format(
                R"({{"type":"reasoning","id":"rs_1","summary":[{{"type":"summary_text","text":{}}}],)"
                R"("encrypted_content":"c2VhbGVk"}})",
                quoted(answer_.reasoning)));
        }
        if (!answer_.text.empty()) {
            say(R"({{"type":"response.output_item.added","output_index":{},"item":{{"type":"message","id":"msg_1",)"
                R"("role":"assistant","status":"in_progress","content":[]}}}})",
                index);
            // The deltas and the closing text event must name the same place, so it is built once.
            std::string place =
                fmt::format(R"("item_id":"msg_1","output_index":{},"content_index":0)", index);
            say_pieces(answer_.text, R"({"type":"response.output_text.delta",)" + place + R"(,"delta":)",
                       "}");
            say(R"({{"type":"response.output_text.done",{},"text":{}}})", place, quoted(answer_.text));
            item_done(
                fmt::format(R"({{"type":"message","id":"msg_1","role":"assistant","status":"completed",)"
                            R"("content":[{{"type":"output_text","text":{},"annotations":[]}}]}})",
                            quoted(answer_.text)));
        }
        for (const ModelCall& call : answer_.calls) {
            // An item has two ids: this one ties the argument events to the item, while call_id is
            // what a later result refers to. After a text at index 0 the first call is "fc_1".
            std::string id = fmt::format("fc_{}", index);
            // Used twice: with empty arguments when the item is announced, and with the whole ones
            // when it is done.
            auto item = [&](std::string_view arguments) {
                return fmt::format(
                    R"({{"type":"function_call","id":"{}","call_id":{},"name":{},"arguments":{}}})", id,
                    quoted(call.id), quoted(call.name), quoted(arguments));
            };
            say(R"({{"type":"response.output_item.added","output_index":{},"item":{}}})", index, item(""));
            say_pieces(call.arguments,
                       fmt::format(R"({{"type":"response.function_call_arguments.delta","item_id":"{}",)"
                                   R"("output_index":{},"delta":)",
                                   id, index),
                       "}");
            say(R"({{"type":"response.function_call_arguments.done","item_id":"{}","output_index":{},"arguments":{}}})",
                id, index, quoted(call.arguments));
            item_done(item(call.arguments));
        }
        if (!answer_.error_code.empty())
            say(R"({{"type":"error","code":{0},"message":{0}}})", quoted(answer_.error_code));
        if (!finished()) return;
        // The status is also the last part of the event's name, as in response.incomplete. Calls
        // count as completed too; the client learns of them from the output.
        std::string status = reason("completed", "completed", "incomplete", "incomplete", "failed");
        // Raw JSON, put in without quotes: either null or an object with the reason.
        std::string why = reason("null", "null", R"({"reason":"max_output_tokens"})",
                                 R"({"reason":"content_filter"})", "null");
        const auto& usage = answer_.usage;
        // The total is a plain sum, 120 for the default usage of 100 and 20, as cached and
        // reasoning tokens are already part of those.
        say(R"({{"type":"response.{0}","response":{{"id":"resp_1","model":{1},"status":"{0}",)"
            R"("incomplete_details":{2},"output":[{3}],"usage":{{"input_tokens":{4},"input_tokens_details":)"
            R"({{"cached_tokens":{5}}},"output_tokens":{6},"output_tokens_details":{{"reasoning_tokens":{7}}},)"
            R"("total_tokens":{8}}}}}}})",
            status, quoted(request_.model), why, output, usage.input, usage.cached, usage.output,
            usage.reasoning, usage.input + usage.output);
    }

    void chat() {
        std::string head = fmt::format(R"({{"id":"chat_1","object":"chat.completion.chunk","model":{},)",
                                       quoted(request_.model));
        // The two halves of a chunk: the first ends inside the open delta, the second closes it.
        // With "content" and a piece "hi" between them the delta is {"content":"hi"}.
        std::string before = head + R"("choices":[{"index":0,"delta":{)",
                    after = R"(},"finish_reason":null}]})";
        // These need no check for an empty text, because there are no start and end events here,
        // and say_pieces sends nothing for one.
        say_pieces(answer_.reasoning, before + R"("reasoning_content":)", after);
        say_pieces(answer_.text, before + R"("content":)", after);
        int index = 0;
        for (const ModelCall& call : answer_.calls) {
            // Id and name come only in the first chunk of a call. The later ones carry just its
            // index, by which the client has to join the arguments.
            say(R"({}"tool_calls":[{{"index":{},"id":{},"type":"function","function":{{"name":{},"arguments":""}}}}]{})",
                before, index, quoted(call.id), quoted(call.name), after);
            // The suffix first closes the function, the call and the list, and then the chunk
            // itself.
            say_pieces(call.arguments,
                       before + fmt::format(R"("tool_calls":[{{"index":{},"function":{{"arguments":)", index),
                       "}}]" + after);
            ++index;
        }
        if (!answer_.error_code.empty())
            say(R"({{"error":{{"code":{0},"message":{0}}}}})", quoted(answer_.error_code));
        if (!finished()) return;
        // Built from `head`, since `before` and `after` would fix the finish reason to null.
        say(R"({}"choices":[{{"index":0,"delta":{{}},"finish_reason":"{}"}}]}})", head,
            reason("stop", "tool_calls", "length", "content_filter", "error"));
        const auto& usage = answer_.usage;
        // The usage has a chunk of its own with an empty list of choices, so a client must not
        // count on a first choice being there.
        say(R"({}"choices":[],"usage":{{"prompt_tokens":{},"completion_tokens":{},"total_tokens":{},)"
            R"("prompt_tokens_details":{{"cached_tokens":{}}},"completion_tokens_details":{{"reasoning_tokens":{}}}}}}})",
            head, usage.input, usage.output, usage.input + usage.output, usage.cached, usage.reasoning);
        say("[DONE]");
    }

    void messages() {
        const auto& usage = answer_.usage;
        // usage.input includes the cached tokens, but this protocol reports them apart: 100 with
        // 40 cached become 60 and 40. The output count is provisional here; the true one follows
        // in message_delta.
        say(R"({{"type":"message_start","message":{{"id":"msg_1","type":"message","role":"assistant","model":{},)"
            R"("content":[],"usage":{{"input_tokens":{},"cache_read_input_tokens":{},"output_tokens":1}}}}}})",
            quoted(request_.model), usage.input - usage.cached, usage.cached);
        int index = 0;
        // Leaves the block open, so that a signature can still be added to a thinking block before
        // `stop` ends it.
        auto block = [&](std::string_view start, std::string_view text, std::string_view type,
                         std::string_view key) {
            say(R"({{"type":"content_block_start","index":{},"content_block":{}}})", index, start);
            say_pieces(text,
                       fmt::format(R"({{"type":"content_block_delta","index":{},"delta":{{"type":"{}","{}":)",
                                   index, type, key),
                       "}}");
        };
        // Moves the index on, so it has to come after the last event of its block.
        auto stop = [&] { say(R"({{"type":"content_block_stop","index":{}}})", index++); };
        if (!answer_.reasoning.empty()) {
            block(R"({"type":"thinking","thinking":"","signature":""})", answer_.reasoning, "thinking_delta",
                  "thinking");
            say(R"({{"type":"content_block_delta","index":{},"delta":{{"type":"signature_delta","signature":"c2ln"}}}})",
                index);
            stop();
        }
        if (!answer_.text.empty()) {
            block(R"({"type":"text","text":""})", answer_.text, "text_delta", "text");
            stop();
        }
        for (const ModelCall& call : answer_.calls) {
            // The input starts as an empty object; the arguments follow as pieces of a JSON text
            // that parses only once it is joined.
            block(fmt::format(R"({{"type":"tool_use","id":{},"name":{},"input":{{}}}})", quoted(call.id),
                              quoted(call.name)),
                  call.arguments, "input_json_delta", "partial_json");
            stop();
        }
        if (!answer_.error_code.empty())
            say(R"({{"type":"error","error":{{"type":{0},"message":{0}}}}})", quoted(answer_.error_code));
        if (!finished()) return;
        say(R"({{"type":"message_delta","delta":{{"stop_reason":"{}","stop_sequence":null}},"usage":{{"output_tokens":{}}}}})",
            reason("end_turn", "tool_use", "max_tokens", "refusal", "error"), usage.output);
        say(R"({{"type":"message_stop"}})");
    }

    void gemini() {
        say(R"({{"event_type":"interaction.created","interaction":{{"id":"int_1"}}}})");
        int index = 0;
        // `before` opens the delta and `after` closes it; the brace added here closes the event.
        // As with the blocks of messages(), the step stays open until `stop`.
        auto step = [&](std::string_view start, std::string_view text, std::string_view before,
                        std::string_view after) {
            say(R"({{"event_type":"step.start","index":{},"step":{}}})", index, start);
            say_pieces(text,
                       fmt::format(R"({{"event_type":"step.delta","index":{},"delta":{})", index, before),
                       std::string(after) + "}");
        };
        auto stop = [&] { say(R"({{"event_type":"step.stop","index":{}}})", index++); };
        if (!answer_.reasoning.empty()) {
            step(R"({"type":"thought"})", answer_.reasoning,
                 R"({"type":"thought_summary","content":{"type":"text","text":)", "}}");
            // The signature belongs to the thought, so it has to come before the step stops.
            say(R"({{"event_type":"step.delta","index":{},"delta":{{"type":"thought_signature","signature":"c2ln"}}}})",
                index);
            stop();
        }
        if (!answer_.text.empty()) {
            step(R"({"type":"model_output","content":[]})", answer_.text, R"({"type":"text","text":)", "}");
            stop();
        }
        for (const ModelCall& call : answer_.calls) {
            step(fmt::format(R"({{"type":"function_call","id":{},"name":{},"arguments":{{}}}})",
                             quoted(call.id), quoted(call.name)),
                 call.arguments, R"({"type":"arguments_delta","arguments":)", "}");
            stop();
        }
        if (!answer_.error_code.empty())
            say(R"({{"event_type":"error","error":{{"code":{0},"message":{0}}}}})",
                quoted(answer_.error_code));
        if (!finished()) return;
        const auto& usage = answer_.usage;
        // Thoughts are counted apart from the output here: 20 tokens with 5 of reasoning are
        // reported as 15 and 5.
        say(R"({{"event_type":"interaction.completed","interaction":{{"id":"int_1","status":"{}","usage":)"
            R"({{"total_input_tokens":{},"total_output_tokens":{},"total_cached_tokens":{},"total_thought_tokens":{}}}}}}})",
            reason("completed", "requires_action", "incomplete", "incomplete", "failed"), usage.input,
            usage.output - usage.reasoning, usage.cached, usage.reasoning);
        say("[DONE]");
    }

    // All three are references, so what they refer to must outlive the speaker; speak() below uses
    // it as a temporary within one call.
    const ModelRequest& request_;
    const ModelAnswer& answer_;
    const std::function<bool(std::string_view)>& event_;
    // Goes from true to false once, when the receiver wants no more, and never back.
    bool going_ = true;
};

}  // namespace

// Without a query, find gives npos and the whole path stays. Four protocols are known by the end
// of the path; the last one may have more behind its word.
std::optional<Protocol> protocol_of(std::string_view path) {
    path = path.substr(0, path.find('?'));
    if (path.ends_with("/language-model")) return Protocol::gateway;
    if (path.ends_with("/responses")) return Protocol::responses;
    if (path.ends_with("/chat/completions")) return Protocol::chat;
    if (path.ends_with("/messages")) return Protocol::messages;
    if (path.find("/interactions") != path.npos) return Protocol::gemini;
    return {};
}

ModelRequest read_model_request(Protocol protocol, const http::ServerRequest& http) {
    ModelRequest request{.protocol = protocol, .http = http};
    auto parsed = json::Document::parse(http.body);
    // A body that is not JSON is no error here: the request keeps its protocol and raw HTTP, and
    // the other fields stay empty.
    if (!parsed) return request;
    json::Value body = parsed->root();
    request.model = body["model"].text();
    // Some protocols put the system text beside the messages, others among them; the loop below
    // appends the latter to it.
    request.system = text_of(body[protocol == Protocol::gemini ? "system_instruction" : "system"]);
    // The gateway's clients name the model in a header, which replaces whatever the body gave.
    if (protocol == Protocol::gateway) request.model = http.header("ai-language-model-id");
    // Chat wraps a tool's name in a "function" object; elsewhere it stands in the tool itself.
    for (json::Value tool : body["tools"].items())
        request.tools.emplace_back((tool["function"] ? tool["function"] : tool)["name"].text());

    const char* key = protocol == Protocol::gateway                                  ? "prompt"
                      : protocol == Protocol::chat || protocol == Protocol::messages ? "messages"
                                                                                     : "input";
    auto result = [&](json::Value value) { request.results.push_back(text_of(value)); };
    // Goes through the conversation from old to new, so the last user message wins. After "run ls
    // -l" and a result "out", prompt and results hold just those; a further message "thanks"
    // becomes the prompt and empties the results.
    for (json::Value item : body[key].items()) {
        std::string_view role = item["role"].text(), type = item["type"].text();
        json::Value content = item["content"];
        if (role == "system" || role == "developer") {
            request.system += text_of(content);
        } else if (type == "function_call_output") {
            result(item["output"]);
        } else if (type == "function_result") {
            result(item["result"]);
        } else if (role == "tool" && protocol == Protocol::chat) {
            // In chat one message is one result, while a tool message of the gateway may hold
            // several, each in its own part.
            result(content);
        } else if (role == "tool") {
            for (json::Value part : content.items()) result(part["output"]);
        } else if (role == "user" || type == "user_input") {
            // In the messages protocol a tool's result comes in a user message. Such a message
            // must not replace the prompt, or the model would lose sight of its task; text beside
            // the result is passed over.
            bool answers = false;
            for (json::Value part : content.items())
                if (part["type"].text() == "tool_result") {
                    result(part["content"]);
                    answers = true;
                }
            if (answers) continue;
            request.prompt = text_of(content);
            // Results belong to the prompt before them; keeping them would make a new prompt look
            // answered already.
            request.results.clear();
        }
    }
    return request;
}

// Of answer.end it only honours that the closing events are missing. To close the connection or
// keep it silent is left to the caller.
void speak(const ModelRequest& request, const ModelAnswer& answer,
           const std::function<bool(std::string_view)>& event) {
    Speaker(request, answer, event).speak();
}

// A scripted body goes out word for word. Otherwise status 503 with "overloaded_error" gives that
// code as type and code, and the message "The script says 503."
std::string error_body(const ModelAnswer& answer) {
    if (!answer.body.empty()) return answer.body;
    std::string code = answer.error_code.empty() ? "scripted_error" : answer.error_code;
    return fmt::format(
        R"({{"type":"error","error":{{"type":{0},"code":{0},"message":"The script says {1}."}}}})",
        quoted(code), answer.status);
}

// Clients may recognise an overlong request by its wording, so each protocol keeps its own,
// numbers included.
ModelAnswer too_long(Protocol protocol, uint64_t tokens, uint64_t window) {
    ModelAnswer refusal{.status = 400};
    switch (protocol) {
        case Protocol::chat:
            // Here the window comes before the tokens; in the other texts with numbers it is the
            // other way round.
            refusal.body = fmt::format(
                R"({{"error":{{"message":"This model's maximum context length is {} tokens. However, your messages )"
                R"(resulted in {} tokens. Please reduce the length of the messages.",)"
                R"("type":"invalid_request_error","param":"messages","code":"context_length_exceeded"}}}})",
                window, tokens);
            break;
        case Protocol::responses:
            // No numbers and therefore no format: the braces in this literal are single.
            refusal.body =
                R"({"error":{"message":"Your input exceeds the context window of this model. Please adjust your )"
                R"(input and try again.","type":"invalid_request_error","param":"input",)"
                R"("code":"context_length_exceeded"}})";
            break;
        case Protocol::gateway:
        case Protocol::messages:
            refusal.body =
                fmt::format(R"({{"type":"error","error":{{"type":"invalid_request_error","message":)"
                            R"("prompt is too long: {} tokens > {} maximum"}}}})",
                            tokens, window);
            break;
        case Protocol::gemini:
            refusal.body = fmt::format(
                R"({{"error":{{"code":400,"message":"The input token count ({}) exceeds the maximum number of )"
                R"(tokens allowed ({}).","status":"INVALID_ARGUMENT"}}}})",
                tokens, window);
            break;
    }
    return refusal;
}

// Only the Gemini refusal says how long to wait, 60 as "60s"; for the others `seconds` has no
// effect.
ModelAnswer used_up(Protocol protocol, uint64_t seconds) {
    if (protocol != Protocol::gemini) return {.status = 429, .error_code = "insufficient_quota"};
    return {
        .status = 429,
        .body = fmt::format(
            R"({{"error":{{"code":429,"message":"You've reached your monthly allowance for Gemini.",)"
            R"("status":"RESOURCE_EXHAUSTED","details":[{{"@type":"type.googleapis.com/google.rpc.RetryInfo",)"
            R"("retryDelay":"{}s"}}]}}}})",
            seconds)};
}

// The order matters: the paths under v1beta and codex end in "/models" too and would get the
// general list if it came first. "/language-models" does not end so, and has to be caught before
// the empty answer for unknown paths.
std::string model_list(std::string_view path) {
    path = path.substr(0, path.find('?'));
    if (path.ends_with("/v1beta/models"))
        return R"({"models":[{"name":"models/gemini-4-neon","displayName":"Gemini 4 Neon","inputTokenLimit":1048576,)"
               R"("outputTokenLimit":65536,"supportedGenerationMethods":["generateContent"]}]})";
    if (path.ends_with("/codex/models"))
        return R"({"models":[{"slug":"gpt-5.6-luna","visibility":"list","supported_in_api":true,)"
               R"("supported_reasoning_levels":[{"effort":"low"},{"effort":"medium"},{"effort":"high"}],)"
               R"("context_window":272000,"input_modalities":["text","image"]}]})";
    if (path.ends_with("/language-models"))
        return R"({"models":[{"id":"tiny/model","input_modalities":["text","image"]}]})";
    if (!path.ends_with("/models")) return {};
    std::string data;
    // Both entries differ only in their id. The comma goes before an entry, unless it is the
    // first.
    for (const char* id : {"tiny/model", "tiny/model-mini"})
        data += fmt::format(
            R"({}{{"id":"{}","model":"{}","name":"Tiny","type":"language","object":"model","released":1780000000,)"
            R"("tags":["tool-use","reasoning"],"pricing":{{"input":"0.000003","output":"0.000015"}},)"
            R"("context_window":200000,"max_tokens":32000,"api_backend":"responses",)"
            R"("supports_reasoning_effort":true,"reasoning_efforts":[{{"value":"low"}},{{"value":"high"}}]}})",
            data.empty() ? "" : ",", id, id);
    return R"({"object":"list","data":[)" + data + "]}";
}

}  // namespace zelk::test
