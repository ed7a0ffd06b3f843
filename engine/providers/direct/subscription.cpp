/*
 * Serves chats and model lists from a ChatGPT or a Grok plan with one provider class, steered by a
 * table of names, limits and functions for each plan. A chat passes through prepare(), which
 * checks credential, account and model and builds the request; then exchange() runs it with a
 * decoder that knows the sink. A model list needs the same account check and is then left to
 * listed_models() with the table's fetch function. The tables are static, so providers refer to
 * them without owning them.
 */
#include "engine/providers/direct/subscription.h"

#include "engine/config/service.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/issuer_request.h"
#include "engine/providers/direct/service_address.h"
#include "engine/providers/direct/subscription_models.h"
#include "engine/providers/errors.h"
#include "engine/providers/exchange.h"
#include "engine/providers/model_catalogue.h"
#include "engine/providers/model_rules.h"
#include "engine/providers/wire/replay_state.h"
#include "engine/providers/wire/responses_decoder.h"
#include "engine/providers/wire/subscription_writer.h"

namespace zelk::providers {
namespace {

using std::chrono::milliseconds;

// All in which the two differ.
struct Subscription {
    std::string name;
    ProviderIdentity identity;
    // The one source whose tokens account_of() accepts for this plan.
    CredentialSource credential{};
    TestSwitch test_url{};
    // The table owns none of the text behind its views, so they must point at constants that last
    // as long as it does.
    std::string_view origin, path;
    // Names of errors, except for refusal_too_long, which is a message for people.
    std::string_view needs_credential, needs_account, bad_account, bad_model, bad_test_url, refusal_too_long;
    wire::StreamLimits limits;
    wire::StreamWords words;
    // Gets the token together with the account that account_of() settled on.
    Result<std::vector<ModelInfo>> (*fetch_models)(const Secret& token, const std::string& account,
                                                   const Cancel& cancel);
    // Gives only what is peculiar to the plan; prepare() adds the content type and the
    // authorization for both.
    http::Headers (*headers)(const ModelRequest& request, const std::string& account);
};

http::Headers codex_headers(const ModelRequest& request, const std::string& account) {
    http::Headers headers{{"chatgpt-account-id", account},
                          {"originator", "zelk"},
                          {"OpenAI-Beta", "responses=experimental"},
                          {"accept", "text/event-stream"}};
    // One id goes out under two names. Without a session both headers are left out rather than
    // sent empty.
    if (!request.session_id.empty())
        for (const char* name : {"session-id", "x-client-request-id"})
            headers.push_back({name, request.session_id});
    return headers;
}

// Model and account are copied into headers as they are, so both must have been checked before;
// prepare() sees to that.
http::Headers grok_headers(const ModelRequest& request, const std::string& account) {
    http::Headers headers{{"accept", "text/event-stream"},
                          {"X-XAI-Token-Auth", "xai-grok-cli"},
                          {"x-authenticateresponse", "authenticate-response"},
                          {"x-grok-client-version", std::string(kGrokClientVersion)},
                          {"x-grok-client-identifier", "zelk"},
                          {"x-grok-model-override", request.model},
                          {"x-grok-user-id", account}};
    if (!request.session_id.empty()) headers.push_back({"x-grok-conv-id", request.session_id});
    return headers;
}

// Built at the first call and kept until the program ends, so references to it stay valid; C++
// lets only one thread build it. Its title model is the one that parse_codex_models() insists on
// finding. Several stream faults share a name, such as too_long, too_many and over_limit, so a
// caller can't tell these apart by it.
const Subscription& codex() {
    static const Subscription subscription{
        .name = "codex",
        .identity = {.provider = {.kind = ProviderKind::codex},
                     .title_model = std::string(kCodexTitleModel),
                     .reviewer_model = "gpt-5.6-luna"},
        .credential = CredentialSource::chatgpt_subscription,
        .test_url = TestSwitch::codex_responses_url,
        .origin = config::kChatGptOrigin,
        .path = "/backend-api/codex/responses",
        .needs_credential = "CodexSubscriptionCredentialRequired",
        .needs_account = "InvalidChatGptSubscriptionAccount",
        .bad_account = "InvalidChatGptSubscriptionAccount",
        .bad_model = "InvalidOpenAICodexModel",
        .bad_test_url = "InvalidE2EOpenAICodexEndpoint",
        .refusal_too_long = "OpenAI Codex error response exceeded the local limit",
        .limits = wire::kCodexLimits,
        .words = {.malformed = "MalformedOpenAICodexSseEvent",
                  .invalid = "InvalidOpenAICodexSseEvent",
                  .incomplete = "OpenAICodexStreamIncomplete",
                  .event_too_large = "OpenAICodexSseEventTooLarge",
                  .too_deep = "InvalidOpenAICodexSseEvent",
                  .too_long = "OpenAICodexResourceLimitExceeded",
                  .too_many = "OpenAICodexResourceLimitExceeded",
                  .over_limit = "OpenAICodexResourceLimitExceeded",
                  .too_many_calls = "OpenAICodexToolCallLimitExceeded",
                  .arguments_too_large = "OpenAICodexToolArgumentsTooLarge"},
        .fetch_models = fetch_codex_models,
        .headers = codex_headers};
    return subscription;
}

// Unlike codex(), this has different names for a missing and a malformed account, and it takes the
// general limits for responses.
const Subscription& grok() {
    static const Subscription subscription{
        .name = "grok",
        .identity = {.provider = {.kind = ProviderKind::grok},
                     .title_model = std::string(kGrokTitleModel),
                     .reviewer_model = "grok-4.5"},
        .credential = CredentialSource::grok_subscription,
        .test_url = TestSwitch::grok_responses_url,
        .origin = config::kGrokProxy,
        .path = "/responses",
        .needs_credential = "GrokSubscriptionCredentialRequired",
        .needs_account = "GrokSubscriptionAccountRequired",
        .bad_account = "InvalidGrokSubscriptionAccount",
        .bad_model = "InvalidXaiGrokModel",
        .bad_test_url = "InvalidE2EXaiGrokEndpoint",
        .refusal_too_long = "xAI Grok error response exceeded the local limit",
        .limits = wire::kResponsesLimits,
        .words = {.malformed = "MalformedXaiGrokSseEvent",
                  .invalid = "InvalidXaiGrokSseEvent",
                  .incomplete = "XaiGrokStreamIncomplete",
                  .event_too_large = "XaiGrokSseEventTooLarge",
                  .too_deep = "InvalidXaiGrokSseEvent",
                  .too_long = "XaiGrokResourceLimitExceeded",
                  .too_many = "XaiGrokResourceLimitExceeded",
                  .over_limit = "XaiGrokResourceLimitExceeded",
                  .too_many_calls = "XaiGrokToolCallLimitExceeded",
                  .arguments_too_large = "XaiGrokToolArgumentsTooLarge"},
        .fetch_models = fetch_grok_models,
        .headers = grok_headers};
    return subscription;
}

// Any kind but codex yields Grok's table, so callers must pass one of these two.
const Subscription& subscription(ProviderKind kind) { return kind == ProviderKind::codex ? codex() : grok(); }

// Asks plan_ wherever the two plans differ, and keeps nothing between calls.
class SubscriptionProvider final : public Provider {
public:
    // Only a reference is kept, so the table must outlive the provider, as the static ones do.
    explicit SubscriptionProvider(const Subscription& subscription) : plan_(subscription) {}

    const ProviderIdentity& identity() const override { return plan_.identity; }
    // Knows no more than the id; context window, efforts and the rest come with load_models().
    ModelInfo model_info(std::string_view model) const override { return {.id = std::string(model)}; }

    Result<std::vector<ModelInfo>> load_models(const ResolvedCredential& credential, const Cancel& cancel,
                                               Deadline deadline) override {
        // A credential that can't pay for this plan fails here, before any list is looked up or
        // fetched.
        const std::string account = TRY(account_of(credential));
        // Token and account are copied and the table is static, so the function depends on nothing
        // that ends with this call or with the provider. The caller's cancel and deadline go to
        // listed_models() alone: the fetch itself runs with Cancel::never() and its own time
        // limit.
        auto fetch = [&plan = plan_, token = credential.token, account] {
            return plan.fetch_models(token, account, Cancel::never());
        };
        return listed_models(plan_.name, credential, fetch, cancel, deadline);
    }

    Result<std::string> request_body(const ModelRequest& request) const override {
        return wire::write_subscription_body(request, plan_.identity.provider);
    }

    ModelResult send_chat(const ModelRequest& request, const ResolvedCredential& credential,
                          const std::function<void(const StreamEvent&)>& sink,
                          const Cancel& cancel) override {
        // Owned here and not in prepare(), so that a body written there lasts until exchange() has
        // returned.
        std::string written;
        auto prepared = prepare(request, credential, written, cancel);
        // Nothing has been sent yet, but the caller gets the same kind of failure as from a broken
        // stream.
        if (!prepared) return std::unexpected(wire::stream_failure(std::move(prepared).error()));
        // A span of one over the caller's own token, which must therefore stay in place until the
        // exchange is over.
        const std::span secrets(&credential.token, 1);
        auto decoder = wire::make_responses_decoder({request, plan_.identity.provider, sink, cancel, secrets},
                                                    plan_.limits, plan_.words);
        // A refusal's body may take 256 << 10 = 262144 bytes; beyond that the plan's own message
        // is used.
        return exchange(plan_.name, *prepared, secrets, *decoder, cancel,
                        {.most_refusal_bytes = 256 << 10, .refusal_too_long = plan_.refusal_too_long});
    }

    Result<std::optional<ProviderReplay>> check_provider_state(const ProviderReplay& stored,
                                                               std::span<const ToolCall> kept, bool keep_text,
                                                               bool keep_reasoning) const override {
        return wire::keep_output_items(stored, {kept, keep_text, keep_reasoning});
    }

private:
    // Whose plan pays.
    Result<std::string> account_of(const ResolvedCredential& credential) const {
        // A token of another source and an empty token are the same fault here: no credential for
        // this plan.
        if (credential.source != plan_.credential || credential.token.empty())
            return fail(plan_.needs_credential);
        std::string account = credential.account_id;
        // The token is searched only where the credential names no account. If nothing is found
        // there, account stays empty and the next check reports it. The call needs its
        // providers::, because the member of the same name would hide the other function.
        if (account.empty())
            if (auto named = account_in_token(*providers::account_of(credential.source), credential.token);
                named && *named)
                account = **named;
        if (account.empty()) return fail(plan_.needs_account);
        // Applies to an account out of the token as well, before it gets into a header.
        if (!is_account_id(account)) return fail(plan_.bad_account);
        return account;
    }

    // All checks come before the body is written, so a request that can't go out costs little.
    // What is returned may use `written` or request.body, and the caller has to keep both.
    Result<http::Request> prepare(const ModelRequest& request, const ResolvedCredential& credential,
                                  std::string& written, const Cancel& cancel) const {
        if (cancel.requested()) return fail("Cancelled");
        const std::string account = TRY(account_of(credential));
        // Has to come before the headers are made, since Grok's carry the model's name.
        if (!is_subscription_model(request.model)) return fail(plan_.bad_model);
        // A body that the caller brings along is sent as it is. Only without one is it written
        // here, and a failure to write it ends the call.
        if (request.body.empty()) written = TRY(request_body(request));
        http::Request http;
        const std::string url = TRY(subscription_address(plan_.identity.provider.kind));
        http.url = TRY(Url::parse(url));
        http.headers = plan_.headers(request, account);
        http.headers.push_back({"content-type", "application/json"});
        http.headers.push_back({"Authorization", "Bearer " + std::string(credential.token.reveal())});
        http.body = request.body.empty() ? written : request.body;
        http.sent = request.sent;
        // A request with its own deadline is bound by that total time and has its stall limit set
        // to zero; otherwise the defaults of http::Request hold.
        if (request.deadline) {
            http.limits.stall = milliseconds(0);
            http.limits.total = *request.deadline;
        }
        return http;
    }

    const Subscription& plan_;
};

}  // namespace

// prepare() asks for this anew with each chat instead of keeping the address in the provider.
Result<std::string> subscription_address(ProviderKind kind) {
    const Subscription& plan = subscription(kind);
    return service_address(plan.test_url, plan.origin, plan.path, plan.bad_test_url);
}

std::shared_ptr<Provider> make_subscription_provider(ProviderKind kind) {
    return std::make_shared<SubscriptionProvider>(subscription(kind));
}

}  // namespace zelk::providers
