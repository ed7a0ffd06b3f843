/*
 * Checks a request and flattens its messages into Items that a body writer can walk through.
 * conversation_for() runs a Reader, which turns each message into an Item, decides whether the
 * provider's own record goes along, and estimates the size of the body. check_history() works on
 * the finished items and so comes after it, while check_request() needs only the request. Items
 * hold pointers into the request, which must outlive the Conversation.
 */
#include "engine/providers/wire/conversation.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"
#include "engine/config/connection_checks.h"
#include "engine/conversation/route.h"

namespace zelk::providers::wire {

namespace {

// run() moves the result out, so one Reader serves one request.
class Reader {
public:
    Reader(const ModelRequest& request, const ProviderRef& route) : request_(request), route_(route) {}

    Result<Conversation> run() {
        for (const SystemMessage& message : request_.system) {
            // Skipped so that no double gap appears: "a", "" and "b" give "a", a blank line, "b".
            if (message.text.empty()) continue;
            if (!out_.system.empty()) out_.system += "\n\n";
            out_.system += message.text;
        }
        out_.bytes = out_.system.size();
        out_.items.reserve(request_.messages.size());
        for (const ModelMessage& message : request_.messages) {
            // System messages in the list must be marked in_place; others belong in
            // request.system.
            if (auto* system = std::get_if<SystemMessage>(&message); system && !system->in_place)
                return fail("InvalidProviderPrompt");
            out_.items.push_back(std::visit([this](const auto& one) { return item(one); }, message));
            const Item& added = out_.items.back();
            // An estimate and not a limit: nothing is refused for its size here.
            out_.bytes += added.text.size() + added.replay.size() + 128;
            for (const ToolCall& call : added.calls) out_.bytes += call.arguments_json.size() + 128;
        }
        for (const ToolDefinition& tool : request_.tools)
            out_.bytes += tool.parameters.size() + std::min(tool.description.size(), size_t{1024}) + 128;
        // A sum of 8000 becomes 8000 + 1000 + 1024 = 10024.
        out_.bytes += out_.bytes / 8 + 1024;  // quotes and line feeds take two
        return std::move(out_);
    }

private:
    static Item item(const SystemMessage& message) {
        return {.kind = Item::Kind::system, .text = message.text};
    }
    static Item item(const UserMessage& message) {
        return {.kind = Item::Kind::user,
                .text = message.content.text,
                .images = &message.content.images,
                .effort = message.effort ? &*message.effort : nullptr};
    }
    static Item item(const ToolResult& result) {
        return {.kind = Item::Kind::tool, .text = result.output, .result = &result};
    }
    // An answer goes with its record only when provider route and model are the same. Otherwise
    // the record is dropped, and the replacement text, if there is one, goes out as a user message
    // in place of the answer. That item has no calls, so results for them would fail
    // check_history().
    Item item(const AssistantMessage& message) {
        Item item{.kind = Item::Kind::assistant, .text = message.text, .calls = message.tool_calls};
        if (!message.replay) return item;
        if (same_route(*message.replay, route_, request_.model)) {
            item.replay = message.replay->parts_json;
            out_.has_replay = true;
            return item;
        }
        trace("provider", "an answer from {} goes out without its provider's record", message.replay->model);
        if (!message.replacement_text.empty())
            return {.kind = Item::Kind::user, .text = message.replacement_text};
        return item;
    }

    const ModelRequest& request_;
    const ProviderRef& route_;
    Conversation out_;
};

}  // namespace

Result<Conversation> conversation_for(const ModelRequest& request, const ProviderRef& route) {
    return Reader(request, route).run();
}

// Refuses what can't be expressed before anything is written. The fast modes and compact are
// refused whatever the connection knows.
Result<void> check_request(const ModelRequest& request, bool knows_effort) {
    if (!config::check_model_id(request.model)) return fail("InvalidModel");
    if ((request.effort && !knows_effort) || request.fast_mode || request.ultrafast_mode || request.compact)
        return fail("UnsupportedProviderOption");
    if (!request.format_schema.empty())
        TRY(check_object(request.format_schema, 128, "UnsupportedResponseFormat"));
    // Only an explicit zero fails; an unset limit compares unequal and passes.
    if (request.max_output_tokens == 0u) return fail("InvalidOutputLimit");
    return {};
}

// The chat decoder uses the same rule for names in answers, so a name it accepted passes again in
// the history.
bool is_tool_name(std::string_view name) { return is_plain_name(name, 128, "-."); }

// Depth has an error of its own; broken JSON and JSON that is no object both give error_name. The
// common "{}" skips the parser.
Result<void> check_object(std::string_view json, size_t max_depth, std::string_view error_name) {
    if (json == "{}") return {};
    static thread_local json::Document document;  // its memory serves the many calls of a long conversation
    auto read = document.read(json, {.max_depth = max_depth});
    if (!read && read.error() == "TooDeep") return fail("JsonTooDeep");
    if (!read || !document.root().is(json::Kind::object)) return fail(error_name);
    return {};
}

// Each answer's calls must all have results before the next item that is no result, in any order.
// After calls a and b, results b, a pass; a user message after b alone fails.
Result<void> check_history(std::span<const Item> items) {
    constexpr size_t kMaxCalls = 256, kMaxArguments = 1 << 20, kMaxDepth = 64;
    std::vector<const ToolCall*> open;  // no result yet
    for (const Item& item : items) {
        if (item.kind == Item::Kind::tool) {
            if (item.result->call_id.empty()) return fail("InvalidToolCallId");
            auto call = std::find_if(open.begin(), open.end(),
                                     [&](const ToolCall* one) { return one->id == item.result->call_id; });
            if (call == open.end()) return fail("InvalidToolHistory");
            // A result without a tool name is matched by id alone.
            if (!item.result->tool_name.empty() && item.result->tool_name != (*call)->name)
                return fail("InvalidToolHistory");
            // Once answered, a call is closed, so a second result for the same id finds nothing
            // and fails.
            open.erase(call);
            continue;
        }
        if (!open.empty()) return fail("InvalidToolHistory");
        if (item.calls.size() > kMaxCalls) return fail("TooManyTools");
        for (const ToolCall& call : item.calls) {
            if (call.provider_executed) return fail("UnsupportedToolProvenance");
            if (call.id.empty() || call.final_identity != ToolCall::Identity::valid)
                return fail("InvalidToolCallId");
            if (!is_tool_name(call.name)) return fail("InvalidToolName");
            if (call.arguments_json.size() > kMaxArguments) return fail("ArgumentsTooLarge");
            TRY(check_object(call.arguments_json, kMaxDepth, "InvalidToolArguments"));
            // Only open calls are compared, and none are left from earlier items: an id must be
            // unique within one answer but may return in a later one.
            if (std::any_of(open.begin(), open.end(),
                            [&](const ToolCall* one) { return one->id == call.id; }))
                return fail("InvalidToolHistory");
            open.push_back(&call);
        }
    }
    // Calls still open at the end would go out without results.
    return open.empty() ? Result<void>() : fail("InvalidToolHistory");
}

}  // namespace zelk::providers::wire
