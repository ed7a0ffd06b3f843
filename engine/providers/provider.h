#pragma once
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/conversation/message.h"

namespace zelk::config {
class ActiveSettings;
struct Settings;
}  // namespace zelk::config

namespace zelk::providers {

struct ModelRequest {
    std::string model;
    std::vector<SystemMessage> system;
    std::vector<ModelMessage> messages;  // each call answered right after it, by id and name
    std::vector<ToolDefinition> tools;   // those offered, in order
    enum class ToolChoice { auto_, none, required } tool_choice{};
    std::optional<bool> parallel_tool_calls;
    std::optional<Effort> effort;                                // absent: not sent
    bool fast_mode{}, ultrafast_mode{}, cache{}, compact{};      // compact: at the provider
    std::string format_name, format_description, format_schema;  // a schema asks for JSON
    std::optional<uint32_t> max_output_tokens;
    std::string body;                           // from request_body(): sent as it is
    std::string session_id, parent_session_id;  // for providers that keep a session's requests together
    uint64_t turn{}, step{};                    // to which it belongs, for records; 0: none
    // For models that work by themselves: where, and what they may do there. No folder: nowhere.
    std::string folder;
    PermissionMode permission_mode{};
    enum class Purpose { agent, compaction, vision, title, permission_review, auxiliary } purpose{};
    bool person_retry{};  // ordered by a person, who knows that the plan is used up: it goes out all the same
    std::optional<Deadline> deadline;
    std::function<void()> sent;  // called when it is on its way: what has time until the answer
};
// The first thing wrong with the tool calls of an answer, where they can't be trusted as a whole.
enum class ProviderResultDefect : int {
    absent,  // this and the next four: the id of a provider's own tool result
    empty,
    wrong_type,
    unmatched,
    ambiguous,
    missing_result,
    incomplete_streamed_input,
    invalid_tool_input,
    conflicting_tool_name,
    malformed_provider_executed,
    provenance_contradiction,
    malformed_preliminary,
    duplicate_result
};
struct ModelReply {
    AssistantMessage message;
    std::string response_id, served_by, served_model, service_tier;  // served_model: if not as asked
    UsageRecord usage;
    enum class Stop { stop, length, content_filter, tool_calls, provider_error, other };
    std::optional<Stop> stop_reason;  // absent: the stream had no finish
    enum class Failure { none, provider_error, rate_limited, response_failed, stream_timeout, non_retryable };
    Failure failure{};
    std::string stop_reason_text, error_text;  // masked
    std::optional<ProviderResultDefect> result_defect;
};
enum class ProviderErrorClass : int;
struct ModelFailure {  // what had streamed is all there is
    Error error;
    enum class Transport {
        none,
        interrupted,
        unreachable,
        stalled,
        malformed_stream,
        unexpected
    } transport{};
    std::optional<ProviderErrorClass> error_class;
    std::optional<uint32_t> http_status, retry_after_s, first_response_limit_ms;
    std::string details, diagnostics, endpoint;  // masked
    bool body_sent{}, retry_now{};               // retry_now: a refused helper token is forgotten

    // Of providers that explain their refusals. Where there is a message, people read it in place of the
    // details; slash_message advises in commands of the terminal, and may be empty.
    std::string message, slash_message;
    std::span<const uint32_t> retry_delays_ms;  // the only further tries; empty: the usual ones
    bool plan_paused{};              // used up until retry_after_s, if known; nothing else goes out by then
    bool needs_credential_change{};  // this credential or plan will never do
};
using ModelResult = std::expected<ModelReply, ModelFailure>;
struct StreamEvent {  // views: copy what you keep
    enum class Kind {
        text_delta,
        reasoning_started,
        reasoning_delta,
        tool_call_started,
        tool_arguments_delta,
        tool_call_done,
        provider_tool_result
    } kind{};
    std::string_view text, call_id, tool_name;
    const ToolCall* call{};  // of the last two
};
struct ModelPrice {  // US dollars for a million tokens
    double input{}, output{};
};
struct ModelInfo {  // absent: not known
    std::string id, name;
    std::vector<Effort> efforts;
    std::optional<uint32_t> context_window, max_output_tokens;
    std::optional<bool> tools, vision, fast, ultrafast;
    bool in_plan{};  // Quillet pays for it, for who has that plan
    std::optional<ModelPrice> price;
};
struct ProviderIdentity {
    ProviderRef provider;
    std::string title_model, vision_model;
    std::string reviewer_model;  // judges risky calls; empty: none named
};
struct ResolvedCredential {
    CredentialSource source{};
    Secret token;
    std::string account_id, team_id, team_slug;
    std::optional<int64_t> expires_at_ms;
};
enum class RefreshPolicy { if_needed, force, reload, stored };  // stored: no network
// What requests to the provider authenticate with now. Nothing when there is no such
// credential: missing_credential_text (auth/credential_texts.h) says what the user can do.
// `pinned` allows only that source.
Result<std::optional<ResolvedCredential>> resolve_provider_credential(
    const ProviderRef&, const config::Settings&, std::optional<CredentialSource> pinned, RefreshPolicy,
    const Secret* rejected_token, const Cancel&);
class Provider {  // any thread, many calls at once
public:
    virtual ~Provider() = default;
    virtual const ProviderIdentity& identity() const = 0;
    virtual ModelInfo model_info(std::string_view model) const = 0;  // without network
    // Timeout: the list comes later, for who asks then.
    virtual Result<std::vector<ModelInfo>> load_models(const ResolvedCredential&, const Cancel&,
                                                       Deadline = {}) = 0;
    virtual Result<std::string> request_body(const ModelRequest&) const = 0;
    virtual ModelResult send_chat(const ModelRequest&, const ResolvedCredential&,
                                  const std::function<void(const StreamEvent&)>& sink,
                                  const Cancel&) = 0;  // one try
    virtual Result<std::optional<ProviderReplay>> check_provider_state(const ProviderReplay&,
                                                                       std::span<const ToolCall> kept,
                                                                       bool keep_text,
                                                                       bool keep_reasoning) const = 0;
    // Whether its reasoning goes only with the very conversation that it was thought in, so that no turn with
    // it can stay behind a summary; and whether a summary costs the model what it had thought.
    virtual bool binds_reasoning(std::string_view /*model*/) const { return false; }
    virtual bool loses_reasoning(std::string_view /*model*/) const { return false; }
};

// Null for a connection that isn't declared, or not as it was when the reference was bound. Starts to
// connect, so that the first request finds an open connection. The gateway's address and routing are the
// settings' at each request.
std::shared_ptr<Provider> select_provider(const ProviderRef&, std::shared_ptr<const config::ActiveSettings>);

}  // namespace zelk::providers
