/*
 * Makes a connection from the settings work as a Provider: it lists models, sends chats and reads
 * the connection's token from the environment. send_chat checks the credential, writes the body,
 * has connection_request build the address and headers, then lets exchange feed the reply to a
 * decoder of the connection's protocol. Failures are completed afterwards with a retry hint or a
 * text for people. connection_credential and check_credential must agree on which connections
 * carry a token, or calls fail before anything is sent.
 */
#include "engine/providers/direct/connection.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/json/json.h"
#include "base/net/url.h"
#include "base/text/cut.h"
#include "engine/config/agent_bridge.h"
#include "engine/config/environment.h"
#include "engine/config/key_files.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/direct/connection_request.h"
#include "engine/providers/exchange.h"
#include "engine/providers/model_catalogue.h"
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

// No other provider's credential ever goes to an address from the settings.
Result<void> check_credential(const Connection& connection, const ResolvedCredential& credential) {
    // The source is checked first, so a credential obtained for another provider is turned away
    // even if its token looks like a proper key.
    if (credential.source != CredentialSource::configured)
        return fail("ConfiguredProviderCredentialRequired");
    if (!credential.token.empty() && !config::is_key(credential.token.reveal()))
        return fail("InvalidConfiguredProviderCredential");
    // Only bearer connections bring a token at this point. One with a helper command must arrive
    // with an empty token, because connection_request fetches the helper's later.
    bool needs_token = connection.auth == Connection::Auth::bearer;
    if (needs_token && credential.token.empty()) return fail("MissingConfiguredProviderCredential");
    if (!needs_token && !credential.token.empty()) return fail("UnexpectedConfiguredProviderCredential");
    return {};
}

// An agent program hears anew with each turn where it works and what it may do.
void tell_agent_program(http::Headers& headers, const ModelRequest& request) {
    // Percent-encoding lets a path with spaces or non-ASCII letters travel as a header value.
    if (!request.folder.empty())
        headers.push_back(
            {std::string(config::kBridgeFolderHeader), percent_encode(request.folder, "-._~/")});
    // A mode set for agent programs takes precedence over the one the request carries.
    const PermissionMode mode = config::agent_program_mode().value_or(request.permission_mode);
    headers.push_back(
        {std::string(config::kBridgeModeHeader), std::string(config::permission_mode_word(mode))});
}

// The bridge writes its sentences for people.
std::string sentence_of(const ModelFailure& failure) {
    // Details that aren't JSON give an empty sentence, not an error.
    const auto body = json::Document::parse(failure.details);
    return body ? std::string((*body)["error"]["message"].text()) : std::string();
}

// Works on its own copy of the connection, which never changes after construction, so the identity
// derived from it stays true for the provider's lifetime. Changed settings need a new provider.
class ConnectionProvider final : public Provider {
public:
    explicit ConnectionProvider(const Connection& connection) : connection_(connection) {
        // The fingerprint binds the identity to this connection's settings, beyond its id;
        // load_models also uses it as the key of the model listing.
        identity_.provider = {ProviderKind::connection, connection.id,
                              config::connection_fingerprint(connection)};
        identity_.title_model = connection.title_model;
        identity_.vision_model = connection.vision_model;
        identity_.reviewer_model = connection.reviewer_model;
    }

    const ProviderIdentity& identity() const override { return identity_; }

    ModelInfo model_info(std::string_view model) const override {
        ModelInfo info{.id = std::string(model)};
        auto known = config::model_metadata(connection_, model);
        // A model that the settings don't describe is no error: it gets its id and the defaults of
        // ModelInfo.
        if (!known) return info;
        for (const config::EffortLevel& level : known->efforts) info.efforts.push_back(level.name);
        info.context_window = known->context_window;
        info.max_output_tokens = known->max_output_tokens;
        info.tools = known->tools;
        info.vision = known->vision;
        return info;
    }

    // Those that the settings describe, then those that only the server knows.
    Result<std::vector<ModelInfo>> load_models(const ResolvedCredential& credential, const Cancel& cancel,
                                               Deadline deadline) override {
        if (cancel.requested()) return fail("Cancelled");
        std::vector<ModelInfo> models;
        for (const config::ModelMetadata& model : connection_.models)
            models.push_back(model_info(model.model));
        if (!connection_.fetch_models) return models;
        // The fetch captures copies, so it depends neither on this object nor on the caller's
        // references. It also ignores the caller's cancel, which goes to listed_models instead;
        // the fetch is bounded by the time limit in fetch_model_ids.
        auto fetch = [connection = connection_, credential]() -> Result<std::vector<ModelInfo>> {
            TRY(check_credential(connection, credential));
            std::vector<ModelInfo> listed;
            for (std::string& id : TRY(fetch_model_ids(connection, credential.token, Cancel::never())))
                listed.push_back({.id = std::move(id)});
            return listed;
        };
        auto listed = listed_models(hex(*identity_.provider.binding), credential, fetch, cancel, deadline);
        // A server that can't list its models doesn't hide those from the settings: only a cancel
        // or a passed deadline is returned as an error, and any other failure leaves the described
        // models as the answer.
        if (!listed && (listed.error() == "Cancelled" || deadline.passed()))
            return std::unexpected(std::move(listed).error());
        // A model that is both described and listed appears once, at its place in the settings.
        if (listed)
            for (const ModelInfo& model : *listed)
                if (!contains(connection_.models, model.id, &config::ModelMetadata::model))
                    models.push_back(model_info(model.id));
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
        // A body that the request already carries is sent unchanged; otherwise it is written here,
        // and a failure to write it ends the call before any connection is made.
        if (request.body.empty()) {
            auto body = request_body(request);
            if (!body) return failed(body.error());
            written = std::move(*body);
        }
        // Cancel and deadline are passed on because preparing the request may mean waiting for a
        // sign-in helper.
        auto prepared = connection_request(connection_, path_of(connection_.protocol), "text/event-stream",
                                           credential.token, cancel, request.deadline.value_or(Deadline()));
        if (!prepared) return failed(prepared.error());
        prepared->http.headers.push_back({"content-type", "application/json"});
        const bool is_bridge = config::is_agent_bridge(connection_.base_url);
        if (is_bridge) tell_agent_program(prepared->http.headers, request);
        prepared->http.body = request.body.empty() ? written : request.body;
        prepared->http.sent = request.sent;
        // Unset limits fall back to 30 s for connecting and 120 s for the first byte. The stall
        // limit defaults to 10 minutes only when the request has no deadline; with one it defaults
        // to 0, and the total bounds the call.
        prepared->http.limits = {
            .connect = milliseconds(connection_.connect_ms.value_or(30'000)),
            .first_byte = milliseconds(connection_.first_response_ms.value_or(120'000)),
            .stall = milliseconds(connection_.stall_ms.value_or(request.deadline ? 0 : 600'000)),
            .total = request.deadline.value_or(Deadline())};
        auto decoder = wire::make_decoder(connection_.protocol,
                                          {request, identity_.provider, sink, cancel, prepared->secrets});
        auto reply = exchange(connection_.id, prepared->http, prepared->secrets, *decoder, cancel);
        // After a 401 an immediate retry makes sense only if the token came from a helper, which
        // can print a new one. A token from the environment or a saved key would be the same
        // again, so retry_now becomes false.
        if (!reply && reply.error().http_status == 401u)
            reply.error().retry_now = refuse_helper_token(connection_, *prepared);
        if (!reply && is_bridge) {
            explain_agent_program(reply.error());
        } else if (!reply &&
                   (reply.error().transport == ModelFailure::Transport::unreachable ||
                    is_one_of(reply.error().error.name, {"TlsInitializationFailed", "ProxyConnectFailed"}))) {
            // The endpoint text joins what happened and what to do, for failures that never
            // reached the server: no connection, TLS that couldn't be set up or a proxy that
            // refused.
            const auto [what, fix] = unreachable_text(connection_, reply.error().error);
            reply.error().endpoint = what + "; " + fix;
        }
        return reply;
    }

    Result<std::optional<ProviderReplay>> check_provider_state(const ProviderReplay& stored,
                                                               std::span<const ToolCall> kept, bool keep_text,
                                                               bool keep_reasoning) const override {
        return wire::keep_replay(connection_.protocol, stored, {kept, keep_text, keep_reasoning});
    }

private:
    void explain_agent_program(ModelFailure& failure) const {
        // An unreachable bridge has sent no sentence of its own, so one is written here; otherwise
        // the message comes from the error body and may be empty.
        failure.message = failure.transport == ModelFailure::Transport::unreachable
                              ? connection_.id + " needs Zelk's window: zelk --gui"
                              : sentence_of(failure);
    }

    const Connection connection_;
    ProviderIdentity identity_;
};

}  // namespace

std::shared_ptr<Provider> make_connection_provider(const Connection& connection) {
    return std::make_shared<ConnectionProvider>(connection);
}

Result<ResolvedCredential> connection_credential(const Connection& connection) {
    ResolvedCredential credential{.source = CredentialSource::configured};
    // A connection without bearer auth gets an empty token, which is just what check_credential
    // demands of it.
    if (connection.auth != Connection::Auth::bearer) return credential;
    // The message names the variable and the trouble, never the variable's value.
    const auto unavailable = [&](std::string_view name, std::string_view why) {
        return fail(name, fmt::format("The configured provider credential is unavailable: {} {}. Check the "
                                      "connection's auth in {}; no other provider was selected.",
                                      connection.token_variable, why, connection_place(&connection)));
    };
    auto token = config::environment_text(connection.token_variable.c_str());
    if (!token) return unavailable("MissingConfiguredProviderCredential", "is not set");
    if (!config::is_key(*token))
        return unavailable("InvalidConfiguredProviderCredential", "has characters that no key has");
    credential.token = Secret(*token);
    return credential;
}

}  // namespace zelk::providers
