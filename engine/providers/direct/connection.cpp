#include "engine/providers/direct/connection.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/config/environment.h"
#include "engine/providers/direct/connection_request.h"
#include "engine/providers/errors.h"
#include "engine/providers/wire/format.h"

namespace zelk::providers {

namespace {

using config::Connection;
using std::chrono::milliseconds;

std::string_view path_of(config::Protocol protocol) {
    switch (protocol) {
        case config::Protocol::chat_completions: return "/chat/completions";
        case config::Protocol::responses: return "/responses";
        case config::Protocol::messages: break;
    }
    return "/messages";
}

bool is_token(std::string_view text) {
    return text.size() <= 16384 && std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '~'; });
}

// No other provider's credential ever goes to an address from the settings.
Result<void> check_credential(const Connection& connection, const ResolvedCredential& credential) {
    if (credential.source != CredentialSource::configured)
        return fail("ConfiguredProviderCredentialRequired");
    if (!is_token(credential.token.reveal())) return fail("InvalidConfiguredProviderCredential");
    bool needs_token = connection.auth == Connection::Auth::bearer;
    if (needs_token && credential.token.empty()) return fail("MissingConfiguredProviderCredential");
    if (!needs_token && !credential.token.empty()) return fail("UnexpectedConfiguredProviderCredential");
    return {};
}

// One streamed exchange: what comes goes to the decoder, or is the text of a refusal.
class Exchange {
public:
    Exchange(const Connection& connection, ConnectionRequest request, wire::Decoder& decoder)
        : connection_(connection), request_(std::move(request)), decoder_(decoder) {}

    ModelResult run(std::string_view body, std::optional<Deadline> deadline, const Cancel& cancel) {
        http::Request& http = request_.http;
        http.method = "POST";
        http.body = body;
        http.limits = {.connect = milliseconds(connection_.connect_ms.value_or(30'000)),
                       .first_byte = milliseconds(first_response_ms()),
                       .stall = milliseconds(connection_.stall_ms.value_or(deadline ? 0 : 600'000)),
                       .total = deadline.value_or(Deadline())};
        http.sent = [this] { sent_ = true; };
        http::BodySink sink{[this](const http::Response& head) { return start(head); },
                            [this](std::string_view piece) { return take(piece); }};
        auto response = http::Client::shared().send(http, cancel, &sink);
        if (!response && response.error().error != "Stopped")
            return std::unexpected(broken(response.error()));
        if (status_ != 200) return std::unexpected(refused());
        ModelResult result = decoder_.finish();
        if (!result) result.error().body_sent = true;
        return result;
    }

private:
    static constexpr size_t kMaxRefusal = 65536;

    uint32_t first_response_ms() const { return connection_.first_response_ms.value_or(120'000); }

    bool start(const http::Response& head) {
        status_ = static_cast<uint32_t>(head.status);
        retry_after_s_ = retry_after_seconds(head.header("Retry-After"));
        // A refusal has no reason to be slow. The client looks at the limit before each wait.
        if (status_ != 200) request_.http.limits.stall = milliseconds(30'000);
        return true;
    }

    bool take(std::string_view piece) {
        if (status_ == 200) return decoder_.add(piece);
        refusal_ += piece;
        return refusal_.size() <= kMaxRefusal;
    }

    ModelFailure refused() {
        ModelFailure failure{.error = {"ProviderError"},
                             .http_status = status_,
                             .retry_after_s = retry_after_s_,
                             .details = refusal_.size() > kMaxRefusal
                                            ? "Provider error response exceeded the local limit"
                                            : readable_error_body(refusal_, request_.secrets),
                             .body_sent = true};
        auto error_class = classify_status(static_cast<int>(status_));
        failure.error_class =
            refine_rate_limit(error_class.value_or(ProviderErrorClass::provider_error), failure.details);
        if (status_ == 401) failure.retry_now = refuse_helper_token(connection_, request_);
        return failure;
    }

    ModelFailure broken(const http::Failure& reason) {
        using Phase = http::Failure::Phase;
        ModelFailure failure{.error = reason.error, .body_sent = sent_};
        if (failure.error == "ConnectionSetupTimedOut") failure.error.name = "Timeout";
        failure.transport = transport_failure(reason.error.name);
        if (failure.error != "Timeout" && failure.error != "StreamStalled") return failure;
        bool first_response = reason.phase == Phase::first_byte || reason.phase == Phase::send;
        trace("provider", "connection {}: {} by timeouts.{}", connection_.id, failure.error.name,
              reason.phase == Phase::connect ? "connect_ms"
              : first_response               ? "first_response_ms"
                                             : "stall_ms");
        if (failure.error == "Timeout" && first_response && !request_.http.limits.total.passed())
            failure.first_response_limit_ms = first_response_ms();
        return failure;
    }

    const Connection& connection_;
    ConnectionRequest request_;
    wire::Decoder& decoder_;
    uint32_t status_ = 0;
    std::optional<uint32_t> retry_after_s_;
    std::string refusal_;
    bool sent_ = false;
};

class ConnectionProvider final : public Provider {
public:
    explicit ConnectionProvider(const Connection& connection) : connection_(connection) {
        identity_.provider = {ProviderKind::connection, connection.id,
                              config::connection_fingerprint(connection)};
        identity_.id = identity_.display_name = identity_.product_name = connection.id;
        identity_.title_model = connection.title_model;
        identity_.vision_model = connection.vision_model;
    }

    const ProviderIdentity& identity() const override { return identity_; }

    ModelInfo model_info(std::string_view model) const override {
        ModelInfo info{.id = std::string(model)};
        auto known = config::model_metadata(connection_, model);
        if (!known) return info;
        for (const config::EffortLevel& level : known->efforts) info.efforts.push_back(level.name);
        info.context_window = known->context_window;
        info.max_output_tokens = known->max_output_tokens;
        info.tools = known->tools;
        info.vision = known->vision;
        return info;
    }

    // Those that the settings describe, then those that only the server knows.
    Result<std::vector<ModelInfo>> load_models(const ResolvedCredential& credential,
                                               const Cancel& cancel) override {
        if (cancel.requested()) return fail("Cancelled");
        std::vector<ModelInfo> models;
        for (const config::ModelMetadata& model : connection_.models)
            models.push_back(model_info(model.model));
        if (!connection_.fetch_models) return models;
        auto fetch = [&]() -> Result<std::vector<std::string>> {
            TRY(check_credential(connection_, credential));
            return fetch_model_ids(connection_, credential.token, cancel);
        };
        auto fetched = fetch();
        if (!fetched) {
            if (fetched.error() == "Cancelled") return fail("Cancelled");
            trace("provider", "connection {}: no model list: {} {}", connection_.id, fetched.error().name,
                  fetched.error().text);
            return models;
        }
        for (const std::string& id : *fetched)
            if (std::ranges::find(connection_.models, id, &config::ModelMetadata::model) ==
                connection_.models.end())
                models.push_back(model_info(id));
        return models;
    }

    Result<std::string> request_body(const ModelRequest& request) const override {
        return wire::write_body(connection_, identity_.provider, request);
    }

    ModelResult send_chat(const ModelRequest& request, const ResolvedCredential& credential,
                          const std::function<void(const StreamEvent&)>& sink,
                          const Cancel& cancel) override {
        auto failed = [](Error error) {
            ModelFailure failure;
            failure.error = std::move(error);
            return std::unexpected(std::move(failure));
        };
        if (cancel.requested()) return failed({"Cancelled", {}});
        if (auto checked = check_credential(connection_, credential); !checked)
            return failed(checked.error());
        std::string written;
        if (request.body.empty()) {
            auto body = request_body(request);
            if (!body) return failed(body.error());
            written = std::move(*body);
        }
        auto prepared = connection_request(connection_, path_of(connection_.protocol), "text/event-stream",
                                           credential.token, cancel, request.deadline.value_or(Deadline()));
        if (!prepared) return failed(prepared.error());
        prepared->http.headers.push_back({"content-type", "application/json"});
        std::vector<Secret> secrets = prepared->secrets;
        auto decoder =
            wire::make_decoder(connection_.protocol, {request, identity_.provider, sink, cancel, secrets});
        return Exchange(connection_, std::move(*prepared), *decoder)
            .run(request.body.empty() ? written : request.body, request.deadline, cancel);
    }

    Result<std::optional<ProviderReplay>> check_provider_state(const ProviderReplay& stored,
                                                               std::span<const ToolCall> kept, bool keep_text,
                                                               bool keep_reasoning) const override {
        return wire::keep_replay(connection_.protocol, stored, {kept, keep_text, keep_reasoning});
    }

private:
    const Connection connection_;
    ProviderIdentity identity_;
};

}  // namespace

std::shared_ptr<Provider> make_connection_provider(const Connection& connection) {
    return std::make_shared<ConnectionProvider>(connection);
}

Result<ResolvedCredential> connection_credential(const Connection& connection) {
    ResolvedCredential credential{.source = CredentialSource::configured};
    if (connection.auth != Connection::Auth::bearer) return credential;
    auto token = config::environment_text(connection.token_variable.c_str());
    if (!token) return fail("MissingConfiguredProviderCredential", connection.token_variable);
    if (!is_token(*token)) return fail("InvalidConfiguredProviderCredential", connection.token_variable);
    credential.token = Secret(*token);
    return credential;
}

}  // namespace zelk::providers
