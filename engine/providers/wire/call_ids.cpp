#include "engine/providers/wire/call_ids.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "base/text/utf8.h"

namespace zelk::providers::wire {

namespace {

bool is_sendable(std::string_view id) { return is_plain_name(id, 64); }

// Finds stand-ins for the ids of one conversation.
class StandIns {
public:
    // One protected use is enough to protect an id everywhere, as |= never clears the mark. A
    // result alone protects nothing.
    explicit StandIns(const Conversation& conversation) : conversation_(conversation) {
        for (const Item& item : conversation.items) {
            if (item.result) known_.emplace(item.result->call_id, false);
            for (const ToolCall& call : item.calls)
                known_[call.id] |= call.provider_executed || !item.replay.empty();
        }
    }

    Result<std::unordered_map<std::string_view, std::string>> find() {
        for (const Item& item : conversation_.items) {
            if (!item.replay.empty()) continue;
            for (const ToolCall& call : item.calls) {
                if (call.provider_executed || is_sendable(call.id) || found_.contains(call.id)) continue;
                // The id doesn't fit, yet another call with it must keep it. Replacing it only
                // here would tear the two apart.
                if (known_[call.id]) return fail("ProtectedToolCallId");
                found_.emplace(call.id, TRY(stand_in(call.id)));
            }
        }
        for (const Item& item : conversation_.items)
            if (item.result && !known_[item.result->call_id] && !found_.contains(item.result->call_id) &&
                !is_sendable(item.result->call_id))
                return fail("InvalidToolCallId");
        // Gives the map away, so this can be called only once for each object.
        return std::move(found_);
    }

private:
    Result<std::string> stand_in(std::string_view id) {
        std::string start = "zelk_" + sha256_hex(id).substr(0, 40) + "_";
        for (size_t n = 0; n <= known_.size(); ++n) {
            std::string made = start + std::to_string(n);
            if (!known_.contains(made) && made_.insert(made).second) return made;
            // The next request must find the same one, whatever the provider's record then holds.
            if (conversation_.has_replay) return fail("ProtectedToolCallId");
        }
        return fail("ToolCallIdMappingExhausted");
    }

    const Conversation& conversation_;
    std::unordered_map<std::string_view, bool> known_;  // true: must stay as it is
    std::unordered_map<std::string_view, std::string> found_;
    std::unordered_set<std::string> made_;
};

}  // namespace

Result<SentIds> SentIds::of(const Conversation& conversation) {
    SentIds ids;
    bool all_sendable = true;
    for (const Item& item : conversation.items) {
        auto check = [&](const std::string& id) {
            all_sendable &= is_sendable(id);
            return !id.empty();
        };
        if ((item.result && !check(item.result->call_id)) ||
            !std::all_of(item.calls.begin(), item.calls.end(),
                         [&](const ToolCall& call) { return check(call.id); }))
            return fail("InvalidToolCallId");
    }
    if (!all_sendable) ids.replaced_ = TRY(StandIns(conversation).find());
    return ids;
}

// The keys of the map are views into the conversation, which must therefore outlive this object.
// The result is a view too, either of the argument or of the map.
std::string_view SentIds::operator()(std::string_view id) const {
    if (replaced_.empty()) return id;
    auto found = replaced_.find(id);
    return found == replaced_.end() ? id : found->second;
}

void ReceivedIds::gather() {
    // Runs once, at first use; messages added to the request later are not seen. earlier_ keeps
    // pointers to the request's calls, so these must stay where they are.
    if (std::exchange(gathered_, true)) return;
    for (const ModelMessage& message : request_.messages) {
        if (auto* result = std::get_if<ToolResult>(&message)) used_.insert(result->call_id);
        if (auto* answer = std::get_if<AssistantMessage>(&message)) {
            for (const ToolCall& call : answer->tool_calls) {
                used_.insert(call.id);
                earlier_[call.id].push_back(&call);
            }
        }
    }
}

namespace {

bool is_identity(std::string_view id) { return !trim(id).empty() && id.size() <= 256 && is_utf8(id); }

// Tools that take their input inside a `request` member are also called without the wrapping: what counts is
// the input inside. `holder` keeps a request that was itself written as a string.
json::Value inner_request(json::Value input, json::Document& holder) {
    // An object is taken as it is, and without the member the whole input counts. A string must
    // itself hold a JSON object; anything else gives an empty value.
    json::Value request = input["request"];
    if (request.is(json::Kind::object)) return request;
    if (!request) return input;
    if (!request.is(json::Kind::string) || !holder.read(request.text()) ||
        !holder.root().is(json::Kind::object))
        return {};
    return holder.root();
}

}  // namespace

bool same_arguments(std::string_view a, std::string_view b) {
    // Also lets equal texts match that aren't valid JSON.
    if (a == b) return true;
    json::Document left, right, left_inner, right_inner;
    if (!left.read(a, {.max_depth = 64}) || !right.read(b, {.max_depth = 64})) return false;
    if (same_value(left.root(), right.root())) return true;
    json::Value one = inner_request(left.root(), left_inner),
                other = inner_request(right.root(), right_inner);
    // So {"request":{"a":1}} equals {"a":1}. Where no inner input was found, the whole value is
    // compared.
    return same_value(one ? one : left.root(), other ? other : right.root());
}

void ReceivedIds::keep(std::string_view provider_id) {
    gather();
    if (is_identity(provider_id)) used_.emplace(provider_id);
}

// The first claim of a usable new id gets it unchanged; a second claim of the same id, or an
// unusable one, gets a made one.
std::string ReceivedIds::claim(std::string_view provider_id) {
    gather();
    if (is_identity(provider_id)) {
        if (auto [id, is_new] = used_.emplace(provider_id); is_new) return *id;
    }
    for (;;) {
        // Numbers that the conversation already uses are skipped: if zelk_call_3 is taken, the
        // next is zelk_call_4.
        if (auto [id, is_new] = used_.insert("zelk_call_" + std::to_string(next_++)); is_new) return *id;
    }
}

bool ReceivedIds::repeats_earlier(std::string_view provider_id, std::string_view name,
                                  std::string_view arguments) {
    gather();
    auto earlier = earlier_.find(provider_id);
    // Each id is reported as a repeat only once; a further call with it counts as new.
    if (earlier == earlier_.end() || !is_identity(provider_id) ||
        repeated_.contains(std::string(provider_id)))
        return false;
    for (const ToolCall* call : earlier->second) {
        if (call->name != name || !same_arguments(call->arguments_json, arguments)) continue;
        repeated_.emplace(provider_id);
        return true;
    }
    return false;
}

}  // namespace zelk::providers::wire
