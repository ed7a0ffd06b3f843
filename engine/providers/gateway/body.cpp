/*
 * Writes the JSON body of a gateway request in one pass, front to back. write_gateway_body()
 * checks that calls and results pair up, has PromptWriter write the prompt, then adds tools,
 * format, limits and routing options. PromptWriter and wire::Body share one json::Writer, so the
 * order of calls is the order of the output, and a helper that leaves an object open counts on its
 * caller to close it. An error abandons the half-written text. ask_for_one_token() edits the
 * finished text and relies on the limit standing behind the tools.
 */
#include "engine/providers/gateway/body.h"

#include <algorithm>

#include "base/contains.h"
#include "base/json/values.h"
#include "base/version.h"
#include "engine/conversation/image.h"
#include "engine/providers/model_rules.h"
#include "engine/providers/wire/body.h"
#include "engine/providers/wire/call_ids.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers {
namespace {

using wire::Item;

// Each call is answered right behind its message, once and under its name.
Result<void> check_pairing(std::span<const Item> items) {
    // Holds the calls of the latest message that still wait for a result. The pointers go into
    // items, which must stay in place meanwhile.
    std::vector<const ToolCall*> open;
    for (const Item& item : items) {
        if (item.kind != Item::Kind::tool) {
            // Another message before the last result is refused, so a run of tool items belongs to
            // the message right in front of it.
            if (!open.empty()) return fail("InvalidGatewayHistory");
            for (const ToolCall& call : item.calls) open.push_back(&call);
            continue;
        }
        // Results may come in any order. Erasing the call makes a second result for it fail. An
        // empty tool_name passes, and result() then writes "unknown".
        auto call =
            std::ranges::find(open, item.result->call_id, [](const ToolCall* one) { return one->id; });
        if (call == open.end() ||
            (!item.result->tool_name.empty() && item.result->tool_name != (*call)->name))
            return fail("InvalidGatewayHistory");
        open.erase(call);
    }
    return open.empty() ? Result<void>() : fail("InvalidGatewayHistory");
}

// Options of a part are kept by provider: an object of objects.
Result<void> write_part_options(json::Writer& json, json::Value options) {
    // Absent options write nothing. Otherwise this adds a member, so the caller's object must
    // still be open.
    if (!options) return {};
    if (!options.is(json::Kind::object)) return fail("InvalidProviderState");
    for (json::Member member : options.members())
        if (!member.value.is(json::Kind::object)) return fail("InvalidProviderState");
    json.key("providerOptions").raw(json::compact(options));
    return {};
}

// Fills the prompt array that write_gateway_body() has opened: system() first, then
// conversation(). It keeps references to the body and its writer, so the body must outlive it.
class PromptWriter {
public:
    // json_ has to be the writer of this same body, because body_.text_part() and body_.base64()
    // write at the spot that json_ has reached. Without request.cache the marks are none, whatever
    // breakpoints the messages carry.
    PromptWriter(wire::Body& body, const ModelRequest& request, wire::SentIds ids)
        : body_(body),
          json_(body.json()),
          ids_(std::move(ids)),
          marks_(request.cache ? cache_marks_of(request.model) : CacheMarks::none),
          takes_effort_changes_(is_gpt_after_5(request.model)) {}

    // Separate messages keep their cache breakpoints. Merged ones are joined by an empty line into
    // a single message, and the breakpoints are dropped.
    void system(const std::vector<SystemMessage>& messages, bool merged) {
        if (!merged) {
            for (const SystemMessage& message : messages) {
                if (message.text.empty()) continue;
                json_.begin_object().member("role", "system").member("content", message.text);
                if (message.cache_breakpoint) cache_mark();
                json_.end_object();
            }
        } else if (!messages.empty()) {
            std::string text;
            for (const SystemMessage& message : messages) {
                if (message.text.empty()) continue;
                if (!text.empty()) text += "\n\n";
                text += message.text;
            }
            json_.begin_object().member("role", "system").member("content", text).end_object();
        }
    }

    // Puts a run of tool items into one tool message. For user, assistant, tool, tool it calls
    // message() twice and results() once, with a span of two.
    Result<void> conversation(std::span<const Item> items) {
        for (size_t i = 0; i < items.size();) {
            if (items[i].kind == Item::Kind::tool) {
                size_t end = i;
                while (end < items.size() && items[end].kind == Item::Kind::tool) ++end;
                results(items.subspan(i, end - i));
                i = end;
                continue;
            }
            TRY(message(items[i++]));
        }
        return {};
    }

private:
    // Adds a member to the message that is open, so it must run before that object ends.
    void cache_mark() {
        if (marks_ == CacheMarks::none) return;
        json_.key("providerOptions")
            .raw(marks_ == CacheMarks::anthropic ? R"({"anthropic":{"cacheControl":{"type":"ephemeral"}}})"
                 : marks_ == CacheMarks::openai
                     ? R"({"openai":{"promptCacheBreakpoint":{"mode":"explicit"}}})"
                     : R"({"bedrock":{"cachePoint":{"type":"default"}}})");
    }

    Result<void> message(const Item& item) {
        if (item.kind == Item::Kind::system) {
            json_.begin_object().member("role", "system").member("content", item.text).end_object();
            return {};
        }
        bool user = item.kind == Item::Kind::user;
        // The change is a message of its own in the prompt array, so it has to be complete before
        // this one opens.
        if (item.effort && takes_effort_changes_) effort_change(*item.effort);
        json_.begin_object().member("role", user ? "user" : "assistant").key("content").begin_array();
        // A record covers both text and calls; writing those from the item as well would send them
        // twice.
        if (!item.replay.empty()) {
            TRY(replay(item));
        } else {
            if (!item.text.empty()) body_.text_part(item.text);
            for (const ToolCall& call : item.calls) TRY(tool_call(call, {}));
        }
        if (item.images)
            for (const ImageAttachment& attached : *item.images) {
                // One image that can't be loaded fails the whole request, with the cause as the
                // detail of the error.
                auto image = load_image(attached);
                if (!image) return fail("ImageUnavailable", std::string(image.error().name));
                begin_file(image->media_type);
                body_.base64("data", *image->bytes);
                json_.end_object().end_object();
            }
        json_.end_array().end_object();
        return {};
    }

    void effort_change(const Effort& effort) {
        json_.begin_object().member("role", "system").member("content", "");
        json_.key("providerOptions").begin_object().key("openai").begin_object();
        json_.member("reasoningEffortUpdate", effort).end_object().end_object().end_object();
    }

    // Leaves two objects open, the part and its data. The caller writes the bytes and closes both.
    void begin_file(std::string_view media_type) {
        json_.begin_object().member("type", "file").member("mediaType", media_type);
        json_.key("data").begin_object().member("type", "data");
    }

    // The id goes through ids_ here and in result(), so a call and its answer are named by the
    // same rule.
    Result<void> tool_call(const ToolCall& call, json::Value options) {
        json_.begin_object().member("type", "tool-call").member("toolCallId", ids_(call.id));
        json_.member("toolName", call.name).key("input");
        // One text that is no JSON would make the whole body unreadable.
        bool readable = arguments_.read(call.arguments_json, {.max_depth = 256}).has_value();
        // Arguments that were cut off, such as {cut, go out as an empty object. The call itself
        // stays, since its result still refers to it.
        json_.raw(readable ? std::string_view(call.arguments_json) : "{}");
        TRY(write_part_options(json_, options));
        json_.end_object();
        return {};
    }

    // The answer in the parts that it came in, each with what its provider wants to see again.
    Result<void> replay(const Item& item) {
        if (item.replay.size() > wire::kMaxReplay) return fail("ProviderStateTooLarge");
        auto state = json::Document::parse(std::string(item.replay));
        if (!state || !state->root().is(json::Kind::array)) return fail("InvalidProviderState");
        // Marks the calls that the record has placed. A second mention fails, and those left
        // unmarked are written at the end.
        std::vector<bool> used(item.calls.size());
        size_t written = 0;  // of the text
        for (json::Value part : state->root().items()) {
            std::string_view type = part["type"].text();
            json::Value options = part["providerOptions"];
            if (type == "tool-call") {
                auto call = std::ranges::find(item.calls, part["toolCallId"].text(), &ToolCall::id);
                size_t at = static_cast<size_t>(call - item.calls.begin());
                if (call == item.calls.end() || used[at]) return fail("InvalidProviderState");
                used[at] = true;
                TRY(tool_call(*call, options));
                continue;
            }
            json_.begin_object().member("type", type);
            if (type == "text") {
                auto offset = part["offset"].unsigned_(), length = part["length"].unsigned_();
                // The offset is checked first, so the subtraction can't wrap; a sum of offset and
                // length could.
                if (!offset || !length || *offset > item.text.size() || *length > item.text.size() - *offset)
                    return fail("InvalidProviderState");
                // Texts must follow each other without a gap, except for an empty line between two
                // of them. If one ends at 5 and the next starts at 7, bytes 5 and 6 must be
                // newlines, and they are left out of both parts. A start at 6 is refused.
                bool separated = written > 0 && *offset > written &&
                                 item.text.substr(written, *offset - written) == "\n\n";
                if (*offset != written && !separated) return fail("InvalidProviderState");
                json_.member("text", item.text.substr(*offset, *length));
                written = *offset + *length;
            } else if (type == "reasoning" && part["text"].string()) {
                json_.member("text", part["text"].text());
            } else if (type == "custom" && part["kind"].string() && options) {
                json_.member("kind", part["kind"].text());
            } else {
                return fail("InvalidProviderState");
            }
            TRY(write_part_options(json_, options));
            json_.end_object();
        }
        // What the record doesn't cover still goes out: the text behind the last range, then the
        // calls it doesn't name. With the record [] that is the entire text and every call.
        if (written < item.text.size()) body_.text_part(item.text.substr(written));
        for (size_t i = 0; i < used.size(); ++i)
            if (!used[i]) TRY(tool_call(item.calls[i], {}));
        return {};
    }

    // The answers to one message's calls. Images follow as a user's: not every model takes them in a result.
    void results(std::span<const Item> items) {
        json_.begin_object().member("role", "tool").key("content").begin_array();
        for (const Item& item : items) result(item);
        json_.end_array().end_object();
        // result() asks wire::sends_images() too, so a result written as content is the same one
        // whose images follow here.
        if (std::ranges::none_of(items, [](const Item& item) { return wire::sends_images(*item.result); }))
            return;
        json_.begin_object().member("role", "user").key("content").begin_array();
        body_.text_part("Attached image(s) from the tool result.");
        for (const Item& item : items) {
            if (!wire::sends_images(*item.result)) continue;
            for (const ToolImage& image : item.result->images) {
                if (!image.base64) continue;
                begin_file(image.media_type);
                json_.member("data", *image.base64).end_object().end_object();
            }
        }
        json_.end_array().end_object();
    }

    void result(const Item& item) {
        const ToolResult& result = *item.result;
        json_.begin_object().member("type", "tool-result").member("toolCallId", ids_(result.call_id));
        json_.member("toolName", result.tool_name.empty() ? "unknown" : std::string_view(result.tool_name));
        json_.key("output").begin_object();
        // Comes first because such a result is failed as well, and would otherwise go out as an
        // ordinary error.
        if (result.failed && result.review_feedback) {
            json_.member("type", "execution-denied").member("reason", item.text);
        } else if (wire::sends_images(result)) {
            json_.member("type", "content").key("value").begin_array();
            // Unlike "error-text", the type "content" doesn't tell of a failure, so the text has
            // to.
            body_.text_part(result.failed ? "Tool error: " + std::string(item.text) : std::string(item.text));
            json_.end_array();
        } else {
            json_.member("type", result.failed ? "error-text" : "text").member("value", item.text);
        }
        json_.end_object().end_object();
    }

    wire::Body& body_;
    json::Writer& json_;
    wire::SentIds ids_;
    CacheMarks marks_;
    bool takes_effort_changes_;
    // Scratch space for tool_call(), which needs to know whether the arguments parse and then
    // sends their original text.
    json::Document arguments_;
};

// own_tools goes in raw behind the request's tools, so it must hold bare elements without brackets
// around them. The choice is written even when the list is empty.
void write_tools(json::Writer& json, const ModelRequest& request, std::string_view own_tools) {
    json.key("tools").begin_array();
    for (const ToolDefinition& tool : request.tools) {
        json.begin_object().member("type", "function").member("name", tool.name);
        json.member("description", tool.description).key("inputSchema").raw(tool.parameters).end_object();
    }
    if (!own_tools.empty()) json.raw(own_tools);
    json.end_array();
    json.key("toolChoice").begin_object().member("type", wire::choice_word(request)).end_object();
}

Result<void> write_format(json::Writer& json, const ModelRequest& request) {
    if (request.format_schema.empty()) return {};
    // Checked before it goes in raw, because a broken schema would break the body around it.
    TRY(wire::check_object(request.format_schema, 128, "InvalidStructuredResponseSchema"));
    json.key("responseFormat").begin_object().member("type", "json").member("name", request.format_name);
    json.member("description", request.format_description).key("schema").raw(request.format_schema);
    json.end_object();
    return {};
}

// How the gateway is to route the request, and what it passes on to the model's maker.
Result<void> write_provider_options(json::Writer& json, const ModelRequest& request,
                                    const GatewayRouting& routing) {
    const auto& providers = routing.providers;
    bool ultrafast = request.ultrafast_mode;
    // Ultrafast narrows the gateway to openai, which a strict list without openai forbids. A mere
    // order of preference gives way instead.
    if (ultrafast && routing.only_these && !providers.empty() && !contains(providers, "openai"))
        return fail("UltrafastProviderRestricted");
    bool for_gateway = ultrafast || request.fast_mode || !providers.empty() || request.cache;
    bool summarizes = request.compact && request.model.starts_with("anthropic/");
    bool compacts = request.compact && !summarizes;
    // Asks whether the setting is present, not what it says: false is sent too.
    bool for_xai = request.parallel_tool_calls && request.model.starts_with("xai/");
    // Leaving here keeps an empty providerOptions object out of the body.
    if (!for_gateway && !request.compact && !for_xai) return {};

    json.key("providerOptions").begin_object();
    if (for_gateway) {
        json.key("gateway").begin_object();
        if (request.fast_mode && !ultrafast) json.member("speed", "fast");
        if (request.cache) json.member("caching", "auto");
        // Ultrafast replaces the user's list, just as it suppresses the fast speed above; caching
        // stays.
        if (ultrafast) {
            json.key("only").raw(R"(["openai"])");
        } else if (!providers.empty()) {
            json.key(routing.only_these ? "only" : "order").begin_array();
            for (const std::string& provider : providers) json.value(provider);
            json.end_array();
        }
        json.end_object();
    }
    // Tier and trigger share one object, because two openai keys would clash. With both set it
    // reads {"serviceTier":"ultrafast","compactionTrigger":true}.
    if (ultrafast || compacts) {
        json.key("openai").begin_object();
        if (ultrafast) json.member("serviceTier", "ultrafast");
        if (compacts) json.member("compactionTrigger", true);
        json.end_object();
    }
    if (summarizes) json.key("anthropic").raw(R"({"compaction":{"type":"summarize"}})");
    if (for_xai)
        json.key("xai").begin_object().member("parallelToolCalls", *request.parallel_tool_calls).end_object();
    json.end_object();
    return {};
}

}  // namespace

Result<std::string> write_gateway_body(const ModelRequest& request, const GatewayRouting& routing,
                                       std::string_view own_tools) {
    wire::Conversation conversation = TRY(wire::conversation_for(request, ProviderRef{}));
    // Has to pass before the prompt is written: conversation() groups tool items without looking
    // at whose calls they answer.
    TRY(check_pairing(conversation.items));
    wire::Body body(conversation.bytes);
    json::Writer& json = body.json();
    json.begin_object().key("prompt").begin_array();
    PromptWriter prompt(body, request, TRY(wire::SentIds::of(conversation)));
    prompt.system(request.system, request.model.starts_with("alibaba/"));
    TRY(prompt.conversation(conversation.items));
    json.end_array();
    write_tools(json, request, own_tools);
    TRY(write_format(json, request));
    // Must stay behind the tools, because ask_for_one_token() takes the last match in the text for
    // the limit.
    if (request.max_output_tokens) json.member("maxOutputTokens", *request.max_output_tokens);
    if (request.effort) json.member("reasoning", *request.effort);
    TRY(write_provider_options(json, request, routing));
    if (request.model == "zai/glm-5.2")  // passed on to its provider
        json.key("headers").begin_object().member("user-agent", "zelk/" ZELK_VERSION).end_object();
    json.end_object();
    return std::move(body.text());
}

// Expects the text of one JSON object ending in its brace, as write_gateway_body() returns it. A
// wrong limited matters: if true without a limit, a tool's parameter could be changed; if false
// with one, the member would appear twice.
void ask_for_one_token(std::string& body, bool limited) {
    constexpr std::string_view kName = "\"maxOutputTokens\":";
    // Behind it stand only short options; tools before it may have a parameter of that name.
    const size_t name = limited ? body.rfind(kName) : body.npos;
    if (name != body.npos) {
        // Replaces the run of digits and leaves what follows: "maxOutputTokens":900,"reasoning"
        // becomes "maxOutputTokens":1,"reasoning".
        const size_t at = name + kName.size();
        body.replace(at, body.find_first_not_of("0123456789", at) - at, "1");
        return;
    }
    // Opens the object again by dropping its last brace, and adds a comma unless it is empty:
    // {"a":2} becomes {"a":2,"maxOutputTokens":1}.
    body.pop_back();
    if (body.back() != '{') body += ',';
    body.append(kName).append("1}");
}

}  // namespace zelk::providers
