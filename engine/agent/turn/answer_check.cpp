/*
 * Judges a finished model reply before its calls are acted on. classify_completion() weighs the
 * stop reason against the calls that came with it, and find_call_defect() then looks for the first
 * fault in those calls. Both only read the reply and keep nothing between calls. The order of the
 * checks decides which fault is told when there are several.
 */
#include "engine/agent/turn/answer_check.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_set>

#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"

namespace zelk::agent {
namespace {

// In bytes, as size() counts them: 256 still passes, 257 doesn't.
constexpr size_t kMaxIdentity = 256;

// An empty result means that the text is fit.
std::string_view text_fault(std::string_view text) {
    if (text.empty()) return "empty";
    if (text.size() > kMaxIdentity) return "too_long";
    return is_utf8(text) ? "" : "invalid_utf8";
}

CallDefect bad_result(std::string_view why) {
    return {"MalformedProviderResultIdentity", "malformed_provider_result", std::string(why)};
}

// An id of white space alone says nothing.
ToolCall::Identity identity(const ToolCall& call) {
    // A fault found earlier stands; only an id that counts as valid is looked at for white space.
    if (call.final_identity != ToolCall::Identity::valid) return call.final_identity;
    return trim(call.id).empty() ? ToolCall::Identity::empty : ToolCall::Identity::valid;
}

}  // namespace

Completion classify_completion(const providers::ModelReply& reply) {
    using Stop = providers::ModelReply::Stop;
    if (!reply.stop_reason) return Completion::cut_off;
    const auto& calls = reply.message.tool_calls;
    switch (*reply.stop_reason) {
        case Stop::length: return Completion::length;
        case Stop::content_filter:
        case Stop::provider_error: return Completion::refused;
        case Stop::stop:
            // all_of() holds for an empty list, so plain text is usable. One call that the
            // provider didn't run itself contradicts a plain stop.
            return std::ranges::all_of(calls, &ToolCall::provider_executed) ? Completion::usable
                                                                            : Completion::invalid;
        case Stop::tool_calls: return calls.empty() ? Completion::invalid : Completion::usable;
        case Stop::other: break;
    }
    // An unknown reason is accepted for text alone; with calls, even ones the provider ran, it
    // isn't.
    return calls.empty() ? Completion::usable : Completion::invalid;
}

std::optional<CallDefect> find_call_defect(const providers::ModelReply& reply) {
    using Identity = ToolCall::Identity;
    static constexpr auto kIdentities = enum_words<Identity>({{Identity::valid, "valid"},
                                                              {Identity::absent, "absent"},
                                                              {Identity::empty, "empty"},
                                                              {Identity::wrong_type, "wrong_type"}});
    const auto& calls = reply.message.tool_calls;
    if (reply.result_defect) return bad_result(fmt::format("{}", static_cast<int>(*reply.result_defect)));
    for (const ToolCall& call : calls) {
        // This pass covers all calls before duplicates are sought, so two calls with blank ids are
        // told as "empty", not as duplicates.
        if (auto state = identity(call); state != ToolCall::Identity::valid) {
            std::string_view word = kIdentities[state];
            if (call.provider_executed) return bad_result(word);
            return CallDefect{"MalformedAuthoritativeToolIdentity", "malformed_tool_identity",
                              std::string(word)};
        }
    }
    // The views point into the reply's own strings. Calls that the provider ran share one set with
    // the others.
    std::unordered_set<std::string_view> ids;
    for (const ToolCall& call : calls)
        if (!ids.insert(call.id).second)
            return CallDefect{"MalformedAuthoritativeToolIdentity", "duplicate_tool_identity", {}};
    for (const ToolCall& call : calls) {
        std::pair<std::string_view, std::string_view> fields[] = {
            {"id", call.id}, {"name", call.name}, {"provisional_id", call.provisional_id}};
        for (auto [field, text] : fields) {
            if (field == "provisional_id" && text.empty()) continue;  // it had none
            if (std::string_view fault = text_fault(text); !fault.empty())
                return CallDefect{"MalformedAuthoritativeToolIdentity", "unstorable_tool_identity",
                                  fmt::format("{} {}", field, fault)};
        }
        // What follows holds for calls the provider ran; for others, bad arguments are no defect
        // here.
        if (!call.provider_executed) continue;
        if (call.argument_integrity != ToolCall::Arguments::valid)
            return CallDefect{"MalformedProviderToolArguments", "malformed_provider_tool_arguments", {}};
        if (!call.provider_result) return bad_result("missing_result");
    }
    return {};
}

}  // namespace zelk::agent
