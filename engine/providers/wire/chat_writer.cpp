/*
 * Writes the JSON body of a Chat Completions request in one pass. write_chat_body() checks the
 * request and its history, lets MessageWriter write the messages, and then adds tools, limits,
 * response format and the connection's own fields. All of them share one json::Writer, so the
 * order of calls is the order in the body. Images from tool results are held back until the run of
 * results ends, which is why write_tool_images() is called once more after the last item.
 */
#include "engine/providers/wire/chat_writer.h"

#include "engine/conversation/image.h"
#include "engine/providers/wire/call_ids.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers::wire {

namespace {

// Holds references to the body and pointers to images in the request, so both must outlive it.
class MessageWriter {
public:
    MessageWriter(Body& body, SentIds ids) : body_(body), json_(body.json()), ids_(std::move(ids)) {}

    Result<void> write(const Item& item) {
        // Any other item ends a run of tool results, so the held images go out just before it.
        // Flushing earlier would put a user message between the results of one answer.
        if (item.kind != Item::Kind::tool) write_tool_images();
        switch (item.kind) {
            case Item::Kind::system: text_message("system", item.text); return {};
            case Item::Kind::user: return user(item);
            case Item::Kind::assistant: return assistant(item);
            case Item::Kind::tool: result(item); return {};
        }
        return {};
    }

    void text_message(std::string_view role, std::string_view text) {
        json_.begin_object().member("role", role).member("content", text).end_object();
    }

    // A tool's message can't carry images: a user shows them behind all results.
    void write_tool_images() {
        if (tool_images_.empty()) return;
        std::string count = std::to_string(tool_images_.size()) + " image(s).";
        json_.begin_object().member("role", "user").key("content").begin_array();
        // One tool is named, as in: The tool "shot" returned 2 image(s). With several tools only
        // the number of images is given.
        body_.text_part(showing_tools_ == 1
                            ? "The tool \"" + std::string(showing_tool_) + "\" returned " + count
                            : "Tool results returned " + count);
        for (const ToolImage* image : tool_images_) {
            json_.begin_object().member("type", "image_url").key("image_url").begin_object();
            body_.sent_image_url("url", image->media_type, *image->base64);
            json_.end_object().end_object();
        }
        json_.end_array().end_object();
        // The next run counts anew. showing_tool_ may keep its old name, as result() sets it again
        // before it is read.
        tool_images_.clear();
        showing_tools_ = 0;
    }

private:
    // Text alone goes as a plain string, text with images as an array of parts. An image that
    // fails to load ends the whole body.
    Result<void> user(const Item& item) {
        if (!item.images || item.images->empty()) {
            text_message("user", item.text);
            return {};
        }
        json_.begin_object().member("role", "user").key("content").begin_array();
        if (!item.text.empty()) body_.text_part(item.text);
        for (const ImageAttachment& attached : *item.images) {
            LoadedImage image = TRY(load_image(attached));
            json_.begin_object().member("type", "image_url").key("image_url").begin_object();
            body_.image_url("url", image.media_type, *image.bytes);
            json_.end_object().end_object();
        }
        json_.end_array().end_object();
        return {};
    }

    Result<void> assistant(const Item& item) {
        // An answer with no text, calls or record would be an empty message, so it is left out.
        if (item.text.empty() && item.calls.empty() && item.replay.empty()) return {};
        json_.begin_object().member("role", "assistant").key("content");
        // A message that has only calls or a record still gets the key, with null.
        if (item.text.empty()) {
            json_.null();
        } else {
            json_.value(item.text);
        }
        // The record's fields go back under their own names and as raw JSON. A record that doesn't
        // fit the item's calls is refused, since its reasoning would stand beside other calls.
        if (!item.replay.empty()) {
            json::Document fields = TRY(read_reasoning_fields(item.replay));
            if (!belongs_to(fields.root(), item.calls)) return fail("InvalidProviderState");
            for (json::Member field : fields.root().members())
                if (field.key != "_tool_call_ids") json_.key(field.key).raw(field.value.raw());
        }
        if (!item.calls.empty()) {
            json_.key("tool_calls").begin_array();
            for (const ToolCall& call : item.calls) {
                json_.begin_object().member("id", ids_(call.id)).member("type", "function").key("function");
                json_.begin_object().member("name", call.name).member("arguments", call.arguments_json);
                json_.end_object().end_object();
            }
            json_.end_array();
        }
        json_.end_object();
        return {};
    }

    // The text goes out at once as a "tool" message; images only join the list for
    // write_tool_images().
    void result(const Item& item) {
        const ToolResult& result = *item.result;
        json_.begin_object().member("role", "tool").member("content", item.text);
        json_.member("tool_call_id", ids_(result.call_id)).end_object();
        if (!sends_images(result)) return;
        // Counts tools, not images: one result with three images adds one.
        ++showing_tools_;
        showing_tool_ = result.tool_name.empty() ? "unknown" : std::string_view(result.tool_name);
        for (const ToolImage& image : result.images)
            if (image.base64) tool_images_.push_back(&image);
    }

    Body& body_;
    json::Writer& json_;
    SentIds ids_;
    std::vector<const ToolImage*> tool_images_;  // not shown yet
    size_t showing_tools_ = 0;
    std::string_view showing_tool_;
};

}  // namespace

Result<std::string> write_chat_body(const ModelRequest& request, const BodyOptions& options) {
    // An effort is accepted only when the connection says which fields carry it.
    TRY(check_request(request, options.effort_fields.has_value()));
    Conversation conversation = TRY(conversation_for(request, options.route));
    TRY(check_history(conversation.items));
    Body body(conversation.bytes);
    json::Writer& json = body.json();
    json.begin_object().member("model", request.model).member("stream", true);
    json.key("stream_options").begin_object().member("include_usage", true).end_object();
    json.key("messages").begin_array();
    MessageWriter messages(body, TRY(SentIds::of(conversation)));
    // System messages stay separate here; the joined text in conversation.system is not used.
    for (const SystemMessage& system : request.system) messages.text_message("system", system.text);
    for (const Item& item : conversation.items) TRY(messages.write(item));
    messages.write_tool_images();
    json.end_array();
    bool has_tools = TRY(write_tools(body, request, ToolShape::chat, options.send_tool_choice));
    // tool_choice and parallel_tool_calls go only with tools.
    if (has_tools) {
        if (options.send_tool_choice) json.member("tool_choice", choice_word(request));
        if (request.parallel_tool_calls) json.member("parallel_tool_calls", *request.parallel_tool_calls);
    }
    if (request.max_output_tokens)
        json.member(options.max_completion_tokens ? "max_completion_tokens" : "max_tokens",
                    *request.max_output_tokens);
    // The schema is written raw, which relies on check_request() having read it as a JSON object.
    if (!request.format_schema.empty()) {
        json.key("response_format")
            .begin_object()
            .member("type", "json_schema")
            .key("json_schema")
            .begin_object();
        json.member("name", request.format_name);
        if (!request.format_description.empty()) json.member("description", request.format_description);
        json.key("schema").raw(request.format_schema).end_object().end_object();
    }
    body.fields(options, request);
    json.end_object();
    return std::move(body.text());
}

}  // namespace zelk::providers::wire
