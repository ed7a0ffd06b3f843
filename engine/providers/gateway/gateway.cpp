/*
 * Makes the gateway usable as a Provider: it checks the credential, builds the HTTP request, runs
 * the streamed exchange and refines its failures. In send_chat, prepare fills the request, a
 * decoder made for that one call reads the stream, and explain adds to a failure what the request
 * and the answer tell. The settings are shared with the caller and read through now() at each use,
 * not copied at construction. select_gateway also warms up a connection before the first prompt.
 */
#include "engine/providers/gateway/gateway.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "engine/config/active_settings.h"
#include "engine/config/service.h"
#include "engine/providers/errors.h"
#include "engine/providers/exchange.h"
#include "engine/providers/gateway/body.h"
#include "engine/providers/gateway/catalogue.h"
#include "engine/providers/gateway/decoder.h"
#include "engine/providers/gateway/diagnostics.h"
#include "engine/providers/gateway/endpoint.h"
#include "engine/providers/model_rules.h"
#include "engine/providers/wire/replay_state.h"

namespace zelk::providers {
namespace {

const ProviderIdentity& gateway_identity() {
    static const ProviderIdentity identity{.title_model = "openai/gpt-5.6-luna",
                                           .reviewer_model = "typesafeai/jev"};
    return identity;
}

// No other provider's credential goes to the gateway.
Result<void> check_source(CredentialSource source) {
    // Sources not named here pass, so one that belongs to another provider needs a case of its
    // own.
    switch (source) {
        case CredentialSource::configured: return fail("ConfiguredCredentialCannotAuthorizeGateway");
        case CredentialSource::chatgpt_subscription:
        case CredentialSource::grok_subscription:
        case CredentialSource::gemini_api_key:
        case CredentialSource::google_subscription:
            return fail("SubscriptionCredentialCannotAuthorizeGateway");
        default: return {};
    }
}

// Accepts 1 to 128 bytes of letters, digits and "-.:_". An id outside that is left out of the
// trace headers, while the session headers still carry it.
bool is_trace_id(std::string_view id) {
    return !id.empty() && id.size() <= 128 && std::ranges::all_of(id, [](char c) {
        return is_letter_or_digit(c) || std::string_view("-.:_").contains(c);
    });
}

http::Headers headers_for(const ModelRequest& request, const ResolvedCredential& credential) {
    http::Headers headers{
        {"HTTP-Referer", std::string(config::kHomePage)}, {"X-Title", "zelk"},
        {"x-brantel-gateway-extended-time", "true"},      {"sorvane-protocol-version", "0.0.1"},
        {"ai-language-model-specification-version", "4"}, {"ai-language-model-id", request.model},
        {"ai-language-model-streaming", "true"},          {"Content-Type", "application/json"}};
    // The id is preferred to the slug. With neither, no team header is sent at all.
    const std::string& team = credential.team_id.empty() ? credential.team_slug : credential.team_id;
    if (!team.empty()) headers.push_back({"x-brantel-sorvane-team", team});
    if (!request.session_id.empty()) {
        headers.push_back({"x-session-id", request.session_id});
        headers.push_back({"x-session-affinity", request.session_id});
        if (is_trace_id(request.session_id)) headers.push_back({"x-ai-trace-id", request.session_id});
        // A parent session is what makes a subagent. The kind is sent even when the parent's id
        // doesn't qualify as a trace id; only the parent header is dropped then.
        bool subagent = !request.parent_session_id.empty();
        headers.push_back({"x-ai-trace-kind", subagent ? "subagent" : "main"});
        if (subagent && is_trace_id(request.parent_session_id))
            headers.push_back({"x-ai-parent-trace-id", request.parent_session_id});
    }
    // An empty token sends no Authorization header rather than a bare "Bearer ".
    if (!credential.token.empty())
        headers.push_back({"Authorization", "Bearer " + std::string(credential.token.reveal())});
    return headers;
}

// The gateway reports a provider that found the request too large as an invalid one.
bool was_too_large(std::string_view error_body) {
    auto document = json::Document::parse(std::string(error_body));
    if (!document) return false;
    // One attempt with status 413 is enough, whichever model it belongs to and whatever the other
    // attempts returned.
    for (json::Value model :
         document->root()["providerMetadata"]["gateway"]["routing"]["modelAttempts"].items())
        for (json::Value attempt : model["providerAttempts"].items())
            if (attempt["statusCode"].integer() == 413) return true;
    return false;
}

class Gateway final : public Provider {
public:
    explicit Gateway(std::shared_ptr<const config::ActiveSettings> settings)
        : settings_(std::move(settings)) {}

    const ProviderIdentity& identity() const override { return gateway_identity(); }

    ModelInfo model_info(std::string_view model) const override {
        return {.id = std::string(model), .context_window = context_window_of(model)};
    }

    Result<std::vector<ModelInfo>> load_models(const ResolvedCredential& credential, const Cancel& cancel,
                                               Deadline deadline) override {
        TRY(check_source(credential.source));
        return load_gateway_models(credential, settings_->now()->settings, cancel, deadline);
    }

    Result<std::string> request_body(const ModelRequest& request) const override {
        // Holding the snapshot in now keeps the provider order and strictness of one body from the
        // same settings.
        auto now = settings_->now();
        return write_gateway_body(request, {now->settings.provider_order, now->settings.provider_strict});
    }

    ModelResult send_chat(const ModelRequest& request, const ResolvedCredential& credential,
                          const std::function<void(const StreamEvent&)>& sink,
                          const Cancel& cancel) override {
        // Holds the body that prepare writes, so that it lives until exchange has returned.
        std::string written;
        auto prepared = prepare(request, credential, written, cancel);
        // What goes wrong before sending is turned into a ModelFailure too, so callers handle one
        // kind of error.
        if (!prepared) return std::unexpected(wire::stream_failure(std::move(prepared).error()));
        // A span over the caller's token, not a copy, so the credential has to outlive the
        // exchange. Decoder and exchange both get it as a text to hide: an error body that repeats
        // the key comes back as "Invalid key ****".
        std::span<const Secret> secrets(&credential.token, 1);
        prepared->sent = request.sent;
        auto decoder = make_gateway_decoder({request, gateway_identity().provider, sink, cancel, secrets});
        // The callback refers to the prepared request, because explain needs the body that was
        // sent and the URL that was tried.
        return exchange("gateway", *prepared, secrets, *decoder, cancel,
                        {.explained = [&](ModelFailure& failure) { explain(failure, *prepared); }});
    }

    Result<std::optional<ProviderReplay>> check_provider_state(const ProviderReplay& stored,
                                                               std::span<const ToolCall> kept, bool keep_text,
                                                               bool keep_reasoning) const override {
        return wire::keep_content_parts(stored, {kept, keep_text, keep_reasoning});
    }

private:
    Result<http::Request> prepare(const ModelRequest& request, const ResolvedCredential& credential,
                                  std::string& written, const Cancel& cancel) const {
        // Cancellation and the credential's source are checked first, so a refused call neither
        // looks up a URL nor writes a body.
        if (cancel.requested()) return fail("Cancelled");
        TRY(check_source(credential.source));
        http::Request http;
        std::string url = TRY(gateway_chat_url(settings_->now()->settings));
        http.url = TRY(Url::parse(url));
        http.headers = headers_for(request, credential);
        // A body that the request already carries is sent as it stands; otherwise one is written
        // from the messages and kept in the caller's string.
        if (request.body.empty()) written = TRY(request_body(request));
        http.body = request.body.empty() ? written : request.body;
        if (request.deadline) http.limits.total = *request.deadline;
        return http;
    }

    void explain(ModelFailure& failure, const http::Request& http) const {
        if (failure.transport == ModelFailure::Transport::unreachable)
            failure.endpoint = unreachable_endpoint_text(http.url.text(), settings_->now()->settings);
        // Without an HTTP status there was no answer that refused the request, so there is nothing
        // to describe.
        if (!failure.http_status) return;
        // Only an invalid request is reclassed. A 429 whose metadata also lists a 413 attempt
        // stays rate limited.
        if (failure.error_class == ProviderErrorClass::invalid_request && was_too_large(failure.details))
            failure.error_class = ProviderErrorClass::request_too_large;
        failure.diagnostics = describe_refused_request(http.body, failure.details);
    }

    const std::shared_ptr<const config::ActiveSettings> settings_;
};

}  // namespace

std::shared_ptr<Provider> select_gateway(std::shared_ptr<const config::ActiveSettings> settings) {
    // A missing or unparseable URL is passed over here, since prepare resolves it again and
    // returns the error when a prompt is sent. This must come before the move below, which empties
    // settings.
    if (auto url = gateway_chat_url(settings->now()->settings))
        if (auto parsed = Url::parse(*url)) http::Client::shared().warm_up(*parsed);
    return std::make_shared<Gateway>(std::move(settings));
}

}  // namespace zelk::providers
