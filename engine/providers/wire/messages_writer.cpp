#include "engine/providers/wire/messages_writer.h"

#include "engine/conversation/image.h"
#include "engine/providers/wire/call_ids.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers::wire {

namespace {

constexpr uint32_t kDefaultMaxTokens = 16384;

// Roles take turns in this format: neighbours of one role share a message.
class BlockWriter {
public:
    BlockWriter(Body& body, SentIds ids) : body_(body), json_(body.json()), ids_(std::move(ids)) {}

    Result<void> write(const Item& item) {
        switch (item.kind) {
            case Item::Kind::system:
            case Item::Kind::user: return user(item);
            case Item::Kind::assistant: return assistant(item);
            case Item::Kind::tool: return result(item);
        }
        return {};
    }

    void close() {
        if (!role_.empty()) json_.end_array().end_object();
    }

private:
    Result<void> begin(std::string_view role) {
        if (role == role_) return {};
        if (role_.empty() && role == "assistant") return fail("InvalidProviderPrompt");
        close();
        json_.begin_object().member("role", role).key("content").begin_array();
        role_ = role;
        return {};
    }

    Result<void> text(std::string_view role, std::string_view text) {
        if (text.empty()) return {};
        TRY(begin(role));
        body_.text_part(text);
        return {};
    }

    Result<void> user(const Item& item) {
        TRY(text("user", item.text));
        if (!item.images) return {};
        for (const ImageAttachment& attached : *item.images) {
            auto image = load_image(attached);
            if (!image) return fail("ImageUnavailable", std::string(image.error().name));
            TRY(begin("user"));
            begin_image(image->media_type);
            body_.base64("data", *image->bytes);
            json_.end_object().end_object();
        }
        return {};
    }

    void begin_image(std::string_view media_type) {
        json_.begin_object().member("type", "image").key("source").begin_object();
        json_.member("type", "base64").member("media_type", media_type);
    }

    Result<void> assistant(const Item& item) {
        if (!item.replay.empty()) {
            json::Document blocks = TRY(read_thinking(item.replay));
            TRY(begin("assistant"));
            for (json::Value block : blocks.root().items()) json_.raw(block.raw());
        }
        TRY(text("assistant", item.text));
        for (const ToolCall& call : item.calls) {
            TRY(begin("assistant"));
            json_.begin_object()
                .member("type", "tool_use")
                .member("id", ids_(call.id))
                .member("name", call.name);
            json_.key("input").raw(call.arguments_json).end_object();
        }
        return {};
    }

    Result<void> result(const Item& item) {
        TRY(begin("user"));
        json_.begin_object().member("type", "tool_result").member("tool_use_id", ids_(item.result->call_id));
        json_.key("content");
        if (sends_images(*item.result)) {
            json_.begin_array();
            if (!item.text.empty()) body_.text_part(item.text);
            for (const ToolImage& image : item.result->images) {
                if (!image.base64) continue;
                begin_image(image.media_type);
                json_.member("data", *image.base64).end_object().end_object();
            }
            json_.end_array();
        } else {
            json_.value(item.text);
        }
        if (item.failed()) json_.member("is_error", true);
        json_.end_object();
        return {};
    }

    Body& body_;
    json::Writer& json_;
    SentIds ids_;
    std::string_view role_;  // of the open message
};

void write_schema_tool(json::Writer& json, const ModelRequest& request) {
    json.key("tools").begin_array().begin_object().member("name", request.format_name);
    if (!request.format_description.empty()) json.member("description", request.format_description);
    json.key("input_schema").raw(request.format_schema).end_object().end_array();
    json.key("tool_choice")
        .begin_object()
        .member("type", "tool")
        .member("name", request.format_name)
        .end_object();
}

}  // namespace

Result<std::string> write_messages_body(const ModelRequest& request, const BodyOptions& options) {
    TRY(check_request(request, options.effort_fields.has_value()));
    if (!request.format_schema.empty() && !is_tool_name(request.format_name))
        return fail("UnsupportedResponseFormat");
    Conversation conversation = TRY(conversation_for(request, options.route));
    TRY(check_history(conversation.items));
    Body body(conversation.bytes);
    json::Writer& json = body.json();
    json.begin_object().member("model", request.model);
    json.member("max_tokens", request.max_output_tokens.value_or(kDefaultMaxTokens)).member("stream", true);
    if (!conversation.system.empty()) json.member("system", conversation.system);
    json.key("messages").begin_array();
    BlockWriter blocks(body, TRY(SentIds::of(conversation)));
    for (const Item& item : conversation.items) TRY(blocks.write(item));
    blocks.close();
    json.end_array();
    if (!request.format_schema.empty()) {
        write_schema_tool(json, request);
    } else {
        bool has_tools = TRY(write_tools(body, request, ToolShape::messages));
        if (has_tools && options.send_tool_choice) {
            bool required = request.tool_choice == ModelRequest::ToolChoice::required;
            json.key("tool_choice").begin_object().member("type", required ? "any" : "auto").end_object();
        }
    }
    body.fields(options, request);
    json.end_object();
    return std::move(body.text());
}

}  // namespace zelk::providers::wire
