/*
 * Writes the body of a Messages request as JSON, front to back into one text. The request and its
 * history are checked first; then come the model and limits, the system prompt, the messages, and
 * the tools or the one tool that stands for a schema. BlockWriter turns each conversation item
 * into content blocks, joins neighbours of one role and remembers where blocks ended. Cache marks
 * for the messages are put in afterwards at those places, since only then is it known which blocks
 * were last.
 */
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

    // System items in the list are sent as user text; the system prompt proper is written apart,
    // before the messages.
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

    // The provider looks for what it keeps only some 20 blocks before a mark: so there is one, too, where the
    // request before this one ended.
    void mark_for_cache() {
        // The later place goes first, because an insertion moves all that follows it. With ends at
        // 400 and 900, a mark of 37 bytes at 400 would push the other end to 937.
        std::string& text = body_.text();
        if (last_block_) text.insert(last_block_, kCacheMark);
        // Both places are the same when the newest answer consists of thoughts alone. One mark is
        // enough then, and two would repeat the member in one block.
        if (before_answer_ && before_answer_ != last_block_) text.insert(before_answer_, kCacheMark);
    }

private:
    Result<void> begin(std::string_view role) {
        if (role == role_) return {};
        // A conversation must open with the user's side, so one whose first block would be the
        // assistant's fails here.
        if (role_.empty() && role == "assistant") return fail("InvalidProviderPrompt");
        close();
        json_.begin_object().member("role", role).key("content").begin_array();
        role_ = role;
        // Each new assistant message overwrites this, so what remains is the end of the user's
        // side before the newest one.
        if (role == "assistant") before_answer_ = last_block_;
        return {};
    }

    // Must run right after a block's closing bracket is written: size() - 1 is then the place of
    // that bracket, and a mark put there becomes the block's last member.
    void block_ended() { last_block_ = body_.text().size() - 1; }

    Result<void> text(std::string_view role, std::string_view text) {
        // Empty text writes no block and opens no message. An assistant item with nothing in it
        // thus leaves the user items around it in one message.
        if (text.empty()) return {};
        TRY(begin(role));
        body_.text_part(text);
        block_ended();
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
            block_ended();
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
            // Thoughts go before text and calls, exactly as they were stored. block_ended() is
            // left out, so that no mark lands in them.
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
            block_ended();
        }
        return {};
    }

    Result<void> result(const Item& item) {
        // Results of tools belong to the user's side, so several results and the user text after
        // them share one message.
        TRY(begin("user"));
        json_.begin_object().member("type", "tool_result").member("tool_use_id", ids_(item.result->call_id));
        json_.key("content");
        if (sends_images(*item.result)) {
            json_.begin_array();
            if (!item.text.empty()) body_.text_part(item.text);
            for (const ToolImage& image : item.result->images) {
                // An image without data is left out, while the result itself is still written: the
                // call that it answers needs its counterpart.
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
        block_ended();
        return {};
    }

    Body& body_;
    json::Writer& json_;
    SentIds ids_;
    std::string_view role_;  // of the open message
    // The closing brackets of two blocks that take a mark, as thoughts don't: the last one, and the last one
    // before the newest answer. 0: none.
    size_t last_block_{}, before_answer_{};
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
    // The name of the format becomes the name of a tool, so it must follow the rules for those.
    if (!request.format_schema.empty() && !is_tool_name(request.format_name))
        return fail("UnsupportedResponseFormat");
    Conversation conversation = TRY(conversation_for(request, options.route));
    TRY(check_history(conversation.items));
    Body body(conversation.bytes);
    json::Writer& json = body.json();
    json.begin_object().member("model", request.model);
    json.member("max_tokens", request.max_output_tokens.value_or(kDefaultMaxTokens)).member("stream", true);
    if (!conversation.system.empty() && request.cache) {  // with the tools, which go before it there
        json.key("system").begin_array();
        body.text_part(conversation.system);
        // A plain string has no room for a mark, so with `cache` the system prompt is a list of
        // one text part, and the mark goes in before that part's closing bracket.
        body.text().insert(body.text().size() - 1, kCacheMark);
        json.end_array();
    } else if (!conversation.system.empty()) {
        json.member("system", conversation.system);
    }
    json.key("messages").begin_array();
    BlockWriter blocks(body, TRY(SentIds::of(conversation)));
    for (const Item& item : conversation.items) TRY(blocks.write(item));
    blocks.close();
    // Comes after the last item, when both places are final. Closing the message only adds text
    // behind them.
    if (request.cache) blocks.mark_for_cache();
    json.end_array();
    if (!request.format_schema.empty()) {
        write_schema_tool(json, request);
    } else {
        bool has_tools = TRY(write_tools(body, request, ToolShape::messages, options.send_tool_choice));
        // The choice is written only if tools were, and if the connection takes such a field.
        if (has_tools && options.send_tool_choice)
            json.key("tool_choice").begin_object().member("type", choice_word(request, "any")).end_object();
    }
    body.fields(options, request);
    json.end_object();
    return std::move(body.text());
}

}  // namespace zelk::providers::wire
