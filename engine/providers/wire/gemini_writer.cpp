/*
 * Builds the JSON body of a streaming Gemini interaction from a model request. write_gemini_body()
 * checks the request and its history, then writes the system instruction, the input steps, the
 * tools, the answer format and the generation settings in turn. StepWriter turns each conversation
 * item into steps, and must see the items in order because a tool result may look up its name in
 * the calls of the assistant item before it.
 */
#include "engine/providers/wire/gemini_writer.h"

#include <algorithm>

#include "engine/conversation/image.h"
#include "engine/providers/wire/body.h"
#include "engine/providers/wire/call_ids.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers::wire {
namespace {

// Everything is a step of its own here: thoughts, texts, calls and their results.
class StepWriter {
public:
    StepWriter(Body& body, SentIds ids) : body_(body), json_(body.json()), ids_(std::move(ids)) {}

    // One item may become several steps: an answer with one recorded thought, a text and two calls
    // gives four.
    Result<void> write(const Item& item) {
        switch (item.kind) {
            case Item::Kind::system:
            case Item::Kind::user: return user(item);
            case Item::Kind::assistant: return assistant(item);
            case Item::Kind::tool: result(item); break;
        }
        return {};
    }

private:
    // Leaves the object open; the caller adds its members and ends it.
    void begin(std::string_view type) { json_.begin_object().member("type", type); }

    Result<void> user(const Item& item) {
        const bool has_images = item.images && !item.images->empty();
        begin("user_input");
        json_.key("content").begin_array();
        // An empty text is left out only when images follow, so the content has at least one part.
        if (!item.text.empty() || !has_images) body_.text_part(item.text);
        if (has_images)
            for (const ImageAttachment& attached : *item.images) {
                auto image = load_image(attached);
                if (!image) return fail("ImageUnavailable", std::string(image.error().name));
                begin("image");
                json_.member("mime_type", image->media_type);
                body_.base64("data", *image->bytes);
                json_.end_object();
            }
        json_.end_array().end_object();
        return {};
    }

    // The model wants its thoughts back in front of the calls that they led to.
    Result<void> assistant(const Item& item) {
        // Kept for the results that follow. The span does not own the calls, so the conversation
        // must outlive this writer.
        calls_ = item.calls;
        if (!item.replay.empty()) {
            json::Document thoughts = TRY(read_thoughts(item.replay));
            for (json::Value thought : thoughts.root().items()) json_.raw(thought.raw());
        }
        if (!item.text.empty()) {
            begin("model_output");
            json_.key("content").begin_array();
            body_.text_part(item.text);
            json_.end_array().end_object();
        }
        // Calls without recorded thoughts still get a thought step in front, with this fixed
        // signature in place of one from the model.
        if (item.replay.empty() && !item.calls.empty()) {
            begin("thought");
            json_.member("signature", "skip_thought_signature_validator").end_object();
        }
        for (const ToolCall& call : item.calls) {
            begin("function_call");
            json_.member("id", ids_(call.id)).member("name", call.name);
            json_.key("arguments").raw(call.arguments_json).end_object();
        }
        return {};
    }

    void result(const Item& item) {
        std::string_view name = item.result->tool_name;
        // A result without a tool name takes it from its call. The lookup has no fallback, so the
        // call must be among those of the last assistant item.
        if (name.empty()) name = std::ranges::find(calls_, item.result->call_id, &ToolCall::id)->name;
        begin("function_result");
        // The id goes through ids_ just as the call's did, which keeps the pair matched.
        json_.member("call_id", ids_(item.result->call_id)).member("name", name);
        json_.key("result").begin_object().member("content", item.text).end_object();
        json_.member("is_error", item.failed()).end_object();
    }

    Body& body_;
    // Refers to the writer inside body_, so parts written through either one land in the same text
    // in order.
    json::Writer& json_;
    SentIds ids_;
    std::span<const ToolCall> calls_;  // of the last answer; each result belongs to one
};

}  // namespace

Result<std::string> write_gemini_body(const ModelRequest& request, const ProviderRef& route,
                                      std::optional<std::string_view> thinking_level) {
    // Both checks come before any writing, so the steps can rely on a history that passed.
    TRY(check_request(request, true));
    Conversation conversation = TRY(conversation_for(request, route));
    TRY(check_history(conversation.items));
    Body body(conversation.bytes);
    json::Writer& json = body.json();
    json.begin_object().member("model", request.model).member("store", false).member("stream", true);
    if (!conversation.system.empty()) json.member("system_instruction", conversation.system);
    json.key("input").begin_array();
    StepWriter steps(body, TRY(SentIds::of(conversation)));
    for (const Item& item : conversation.items) TRY(steps.write(item));
    json.end_array();
    const bool has_tools = TRY(write_tools(body, request, ToolShape::gemini));
    if (!request.format_schema.empty()) {
        json.key("response_format").begin_object().member("type", "text");
        // The schema is pasted in as it is and must already be valid JSON.
        json.member("mime_type", "application/json").key("schema").raw(request.format_schema).end_object();
    }
    json.key("generation_config").begin_object();
    // Without a level the member is left out, not sent empty.
    if (thinking_level) json.member("thinking_level", *thinking_level);
    json.member("thinking_summaries", "auto");
    if (has_tools) json.member("tool_choice", choice_word(request, "any"));
    json.end_object().end_object();
    return std::move(body.text());
}

}  // namespace zelk::providers::wire
