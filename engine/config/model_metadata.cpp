// How users describe the models of a connection: limits, abilities, and fields for the request bodies.
#include <algorithm>
#include <span>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "engine/config/connection_checks.h"

namespace zelk::config {

namespace {

// The fields that zelk writes itself, which a description must not replace.
std::span<const std::string_view> reserved_fields(Protocol protocol) {
    static constexpr std::string_view kChat[]{"model",
                                              "messages",
                                              "stream",
                                              "stream_options",
                                              "tools",
                                              "tool_choice",
                                              "parallel_tool_calls",
                                              "max_tokens",
                                              "max_completion_tokens",
                                              "response_format"};
    static constexpr std::string_view kResponses[]{"model",
                                                   "input",
                                                   "instructions",
                                                   "stream",
                                                   "store",
                                                   "tools",
                                                   "tool_choice",
                                                   "parallel_tool_calls",
                                                   "max_output_tokens",
                                                   "include",
                                                   "text"};
    static constexpr std::string_view kMessages[]{"model", "messages",    "system",    "stream",
                                                  "tools", "tool_choice", "max_tokens"};
    switch (protocol) {
        case Protocol::chat_completions: return kChat;
        case Protocol::responses: return kResponses;
        case Protocol::messages: break;
    }
    // The messages protocol leaves the switch by its break and lands here, so the function returns
    // a list on every path.
    return kMessages;
}

// Copies the members in their order as name and JSON text, or returns the error of the first one
// that breaks a rule; a partial list is never handed out. It serves both a model's own request
// object and each level in parse_efforts.
Result<std::vector<RequestField>> parse_request(const json::Value& value, Protocol protocol,
                                                const ConfigPath& path) {
    if (!value.is(json::Kind::object)) return fail_at(path, "InvalidRequestFields");
    if (value.size() > 32) return fail_at(path, "LimitExceeded");
    std::vector<RequestField> fields;
    size_t bytes = 0;
    for (auto [name, field] : value.members()) {
        ConfigPath at{&path, name};
        if (name.empty()) return fail_at(at, "InvalidRequestFields");
        if (name.size() > 128) return fail_at(at, "LimitExceeded");
        // The comparison is exact, case included, and the list depends on the protocol: store is
        // refused for responses but accepted for chat_completions.
        if (std::ranges::count(reserved_fields(protocol), name)) return fail_at(at, "ReservedRequestField");
        if (json::deeper_than(field.raw(), 16)) return fail_at(at, "InvalidRequestFields");
        fields.push_back({std::string(name), json::compact(field)});
        // Name and compacted value both count, added up over the whole object: top_k with the
        // value 40 adds 5 + 2 = 7 bytes. The sum starts anew with each call, so every effort level
        // has 16384 bytes of its own.
        bytes += name.size() + fields.back().json.size();
        if (bytes > 16384) return fail_at(at, "LimitExceeded");
    }
    return fields;
}

// Each member is a level, and its value holds the request fields for that level, under the same
// rules as a model's own. One bad level refuses the whole set.
Result<std::vector<EffortLevel>> parse_efforts(const json::Value& value, Protocol protocol,
                                               const ConfigPath& path) {
    if (!value.is(json::Kind::object)) return fail_at(path, "InvalidObject");
    if (value.size() > 16) return fail_at(path, "LimitExceeded");
    std::vector<EffortLevel> levels;
    for (auto [name, request] : value.members()) {
        ConfigPath at{&path, name};
        if (name.size() > 64) return fail_at(at, "LimitExceeded");
        bool plain = is_plain_name(name, 64, "-.");
        // These words can't name a level in any mix of case: Auto is refused just like auto. Whole
        // names are compared, so this loop doesn't object to auto-high.
        for (std::string_view word : {"auto", "adaptive", "default"})
            plain = plain && !equal_ignoring_case(name, word);
        if (!plain) return fail_at(at, "InvalidEffortLevel");
        std::vector<RequestField> fields = TRY(parse_request(request, protocol, at));
        levels.push_back({std::string(name), std::move(fields)});
    }
    return levels;
}

}  // namespace

// Fills in what is there and leaves an absent limit or flag unset, so that "not said" stays
// distinct from false. The checks stop at the first error, so of several mistakes only one is
// told.
Result<ModelMetadata> parse_model_metadata(std::string_view model, Protocol protocol,
                                           const json::Value& value, const ConfigPath& path) {
    static constexpr std::string_view kFields[]{"context_window",   "max_output_tokens",  "supports_tool_use",
                                                "supports_vision",  "output_limit_field", "request",
                                                "reasoning_efforts"};
    if (!value.is(json::Kind::object)) return fail_at(path, "InvalidObject");
    // A misspelt key has to be caught here, as the lookups below would simply not find it and go
    // on. A new field must be added to kFields too.
    for (auto [key, member] : value.members())
        if (!std::ranges::count(kFields, key)) return fail_at({&path, key}, "UnknownField");

    ModelMetadata out;
    out.model = model;
    auto tokens = [&](std::string_view key, std::optional<uint32_t>& number) -> Result<void> {
        json::Value member = value[key];
        if (!member) return {};
        auto count = member.integer();
        // The range is checked before the cast, which would turn 4294967296 into 0.
        if (!count || *count < 1 || *count > UINT32_MAX) return fail_at({&path, key}, "InvalidModelMetadata");
        number = uint32_t(*count);
        return {};
    };
    auto flag = [&](std::string_view key, std::optional<bool>& yes) -> Result<void> {
        json::Value member = value[key];
        if (!member) return {};
        yes = member.boolean();
        // This asks whether the optional holds anything: a false from the user is a value and
        // passes, while a member that gives no boolean leaves it empty and fails.
        if (!yes) return fail_at({&path, key}, "InvalidModelMetadata");
        return {};
    };
    TRY(tokens("context_window", out.context_window));
    TRY(tokens("max_output_tokens", out.max_output_tokens));
    // The two can be compared only when both are given. Equal counts are refused as well: with a
    // window of 8192, an output limit of 8191 passes and 8192 doesn't.
    if (out.context_window && out.max_output_tokens && *out.max_output_tokens >= *out.context_window)
        return fail_at({&path, "max_output_tokens"}, "InvalidModelMetadata");
    // Accepted for chat_completions alone; with another protocol even max_tokens ends in the
    // error.
    if (json::Value field = value["output_limit_field"]) {
        using enum ModelMetadata::OutputLimitField;
        if (protocol == Protocol::chat_completions && field.text() == "max_tokens")
            out.output_limit_field = max_tokens;
        else if (protocol == Protocol::chat_completions && field.text() == "max_completion_tokens")
            out.output_limit_field = max_completion_tokens;
        else
            return fail_at({&path, "output_limit_field"}, "InvalidModelMetadata");
    }
    if (json::Value request = value["request"])
        out.request = TRY(parse_request(request, protocol, {&path, "request"}));
    if (json::Value efforts = value["reasoning_efforts"])
        out.efforts = TRY(parse_efforts(efforts, protocol, {&path, "reasoning_efforts"}));
    TRY(flag("supports_tool_use", out.tools));
    TRY(flag("supports_vision", out.vision));
    return out;
}

}  // namespace zelk::config
