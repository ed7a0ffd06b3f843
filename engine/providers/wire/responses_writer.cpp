/*
 * Writes a model request as the JSON body of a Responses call. write_responses_body checks the
 * request, builds the conversation and writes the members in turn; write_input_items checks all
 * calls first and then passes each item to one ItemWriter. Answers with a replay record are
 * rebuilt from its reasoning and text slices, others are written as one message. Output goes
 * straight into the shared Body, so an error partway leaves it half written and the caller must
 * drop it.
 */
#include "engine/providers/wire/responses_writer.h"

#include "engine/conversation/image.h"
#include "engine/providers/wire/call_ids.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers::wire {

namespace {

// The limits hold per item, per id or name, and per call; 4 << 20 is 4194304 bytes of arguments.
constexpr size_t kMaxCalls = 128, kMaxIdentity = 1024, kMaxArguments = 4 << 20;

// Runs over the whole conversation before the first item is written. Arguments of calls that the
// provider executed are held to the size limit but need not be a JSON object.
Result<void> check_calls(const Conversation& conversation) {
    for (const Item& item : conversation.items) {
        if (item.replay.size() > kMaxReplay) return fail("ProviderStateTooLarge");
        if (item.calls.size() > kMaxCalls) return fail("ToolCallLimitExceeded");
        for (const ToolCall& call : item.calls) {
            if (call.id.empty() || call.id.size() > kMaxIdentity || call.name.empty() ||
                call.name.size() > kMaxIdentity)
                return fail("ToolCallLimitExceeded");
            if (call.arguments_json.size() > kMaxArguments) return fail("ToolArgumentsTooLarge");
            if (!call.provider_executed) TRY(check_object(call.arguments_json, 128, "InvalidToolArguments"));
        }
    }
    return {};
}

// json_ is the writer of body_ itself, so calls on the two can be mixed as long as they follow the
// order of the output. ids_ maps the ids of calls and results alike, which keeps each pair
// matched.
class ItemWriter {
public:
    ItemWriter(Body& body, SentIds ids) : body_(body), json_(body.json()), ids_(std::move(ids)) {}

    Result<void> write(const Item& item) {
        switch (item.kind) {
            case Item::Kind::system: message("system", item.text); return {};
            case Item::Kind::user: return user(item);
            case Item::Kind::assistant: return assistant(item);
            case Item::Kind::tool: result(item); return {};
        }
        return {};
    }

private:
    void message(std::string_view role, std::string_view text) {
        json_.begin_object().member("role", role).key("content").begin_array();
        body_.text_part(text, "input_text");
        json_.end_array().end_object();
    }

    Result<void> user(const Item& item) {
        json_.begin_object().member("role", "user").key("content").begin_array();
        if (!item.text.empty()) body_.text_part(item.text, "input_text");
        if (item.images)
            for (const ImageAttachment& attached : *item.images) {
                // Images are loaded one at a time while writing, and a failed load ends the whole
                // body.
                LoadedImage image = TRY(load_image(attached));
                json_.begin_object().member("type", "input_image").member("detail", "auto");
                body_.image_url("image_url", image.media_type, *image.bytes);
                json_.end_object();
            }
        json_.end_array().end_object();
        return {};
    }

    void answer(std::string_view text, std::string_view phase) {
        json_.begin_object()
            .member("type", "message")
            .member("role", "assistant")
            .member("status", "completed");
        json_.key("content").begin_array().begin_object().member("type", "output_text").member("text", text);
        json_.key("annotations").begin_array().end_array().end_object().end_array();
        if (!phase.empty()) json_.member("phase", phase);
        json_.end_object();
    }

    // Order matters here: reasoning and text from the record come first, then the calls. If the
    // record held no slices, the whole text is written once, with the phase the record may have
    // named.
    Result<void> assistant(const Item& item) {
        bool told = false;
        std::string_view phase;
        if (!item.replay.empty()) told = TRY(replay(item, phase));
        if (!told && !item.text.empty()) answer(item.text, phase);
        for (const ToolCall& call : item.calls) {
            json_.begin_object().member("type", "function_call").member("call_id", ids_(call.id));
            json_.member("name", call.name).member("arguments", call.arguments_json).end_object();
        }
        return {};
    }

    // Writes the reasoning and the parts of the text where the record has them; whether the text is told.
    // `phase` is that of the whole text when the record names one for it.
    Result<bool> replay(const Item& item, std::string_view& phase) {
        auto document = json::Document::parse(std::string(item.replay));
        if (!document || !document->root().is(json::Kind::array)) return fail("InvalidProviderState");
        size_t told = 0;  // the end of the last slice
        bool slices = false;
        for (json::Value element : document->root().items()) {
            if (element["type"].text() == "reasoning") {
                json_.raw(element.raw());
                continue;
            }
            if (element["type"].text() != "message") return fail("InvalidProviderState");
            json::Value named = element["phase"];
            if (named && !named.is(json::Kind::string) && !named.is(json::Kind::null))
                return fail("InvalidProviderState");
            std::string_view own = known_phase(named.text());
            // A message without a slice names the phase of the whole text. It cannot be mixed with
            // slices, must be a known phase, and may be repeated only with the same one.
            if (!element["offset"] && !element["length"]) {
                if (slices || own.empty() || (!phase.empty() && phase != own))
                    return fail("InvalidProviderState");
                phase = own;
                continue;
            }
            // If just one of the two is present, the check below fails. The offset is compared
            // with the size first, so the subtraction for the length cannot wrap around.
            auto offset = element["offset"].unsigned_(), length = element["length"].unsigned_();
            if (!phase.empty() || !offset || !length || *length == 0 || *offset > item.text.size() ||
                *length > item.text.size() - *offset || *offset != (slices ? told + 2 : 0) ||
                (slices && item.text.substr(told, 2) != "\n\n"))
                return fail("InvalidProviderState");
            answer(item.text.substr(*offset, *length), own);
            told = *offset + *length;
            slices = true;
        }
        // After the last slice the text must be at its end, or have only a separator left.
        if (slices && told != item.text.size() && item.text.substr(told) != "\n\n")
            return fail("InvalidProviderState");
        return slices;
    }

    // Returns literals, because assistant() still reads the phase after replay() has destroyed the
    // parsed document.
    static std::string_view known_phase(std::string_view word) {
        if (word == "commentary") return "commentary";
        if (word == "final_answer") return "final_answer";
        return {};
    }

    void result(const Item& item) {
        json_.begin_object()
            .member("type", "function_call_output")
            .member("call_id", ids_(item.result->call_id));
        // Without images the output is a plain string; with them it is an array of parts, where a
        // failed result is marked by a prefix to its text.
        if (!sends_images(*item.result)) {
            json_.member("output", item.text).end_object();
            return;
        }
        json_.key("output").begin_array();
        if (!item.text.empty())
            body_.text_part(item.failed() ? "Tool error: " + std::string(item.text) : item.text,
                            "input_text");
        for (const ToolImage& image : item.result->images) {
            // An image without data is left out, and the others are still sent.
            if (!image.base64) continue;
            json_.begin_object().member("type", "input_image");
            body_.sent_image_url("image_url", image.media_type, *image.base64);
            json_.end_object();
        }
        json_.end_array().end_object();
    }

    Body& body_;
    json::Writer& json_;
    SentIds ids_;
};

}  // namespace

// The caller must have opened the array and closes it afterwards.
Result<void> write_input_items(Body& body, const Conversation& conversation) {
    TRY(check_calls(conversation));
    ItemWriter writer(body, TRY(SentIds::of(conversation)));
    for (const Item& item : conversation.items) TRY(writer.write(item));
    return {};
}

// Writes a member, so an object must be open. The schema goes in raw and has to be valid JSON
// already.
void write_response_format(json::Writer& json, const ModelRequest& request, bool always_described) {
    json.key("format").begin_object().member("type", "json_schema").member("name", request.format_name);
    if (always_described || !request.format_description.empty())
        json.member("description", request.format_description);
    json.key("schema").raw(request.format_schema).member("strict", true).end_object();
}

Result<std::string> write_responses_body(const ModelRequest& request, const BodyOptions& options) {
    TRY(check_request(request, options.effort_fields.has_value()));
    Conversation conversation = TRY(conversation_for(request, options.route));
    Body body(conversation.bytes);
    json::Writer& json = body.json();
    // With store off, the provider is asked not to keep the response, so earlier turns and their
    // reasoning have to travel in `input`.
    json.begin_object().member("model", request.model).member("stream", true).member("store", false);
    json.key("input").begin_array();
    if (!conversation.system.empty()) {
        json.begin_object().member("role", "system").key("content").begin_array();
        body.text_part(conversation.system, "input_text");
        json.end_array().end_object();
    }
    TRY(write_input_items(body, conversation));
    json.end_array();
    // tool_choice and parallel_tool_calls are written only if tools were, as they refer to them.
    bool has_tools = TRY(write_tools(body, request, ToolShape::responses, options.send_tool_choice));
    if (has_tools) {
        if (options.send_tool_choice) json.member("tool_choice", choice_word(request));
        if (request.parallel_tool_calls) json.member("parallel_tool_calls", *request.parallel_tool_calls);
    }
    // Asks for the encrypted reasoning that the decoder stores from finished items and that later
    // requests send back.
    if (options.has_efforts)
        json.key("include").begin_array().value("reasoning.encrypted_content").end_array();
    if (!request.format_schema.empty()) {
        json.key("text").begin_object();
        write_response_format(json, request);
        json.end_object();
    }
    if (request.max_output_tokens) json.member("max_output_tokens", *request.max_output_tokens);
    body.fields(options, request);
    json.end_object();
    return std::move(body.text());
}

}  // namespace zelk::providers::wire
