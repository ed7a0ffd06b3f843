/*
 * Turns a provider reference into the provider that serves it and, where a request is likely,
 * opens a connection ahead of time. Warming up is only a gain in speed: when it is skipped, the
 * provider is made all the same.
 */
#include "base/net/http_client.h"
#include "engine/config/active_settings.h"
#include "engine/config/agent_bridge.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/probe.h"
#include "engine/providers/direct/connection.h"
#include "engine/providers/direct/google.h"
#include "engine/providers/direct/google_models.h"
#include "engine/providers/direct/subscription.h"
#include "engine/providers/gateway/gateway.h"

namespace zelk::providers {
namespace {

std::shared_ptr<Provider> select_connection(const ProviderRef& ref, const config::Settings& settings) {
    auto bound = config::bind_provider(ref, settings.connections);
    if (!bound) return nullptr;
    // Used below without a test for null, which relies on bind_provider having accepted the
    // reference.
    const config::Connection* connection = config::find_connection(settings.connections, ref.connection);
    // Who listens there is asked for each request: nobody may come in before.
    if (auto url = Url::parse(connection->base_url); url && !config::is_agent_bridge(connection->base_url))
        http::Client::shared().warm_up(*url);
    return make_connection_provider(*connection);
}

// Only where somebody can ask there at all: a build knows these addresses, and most people don't use them.
void warm_up_account(const ProviderRef& ref, const Result<std::string>& address) {
    const auto is_there = [](CredentialSource source) {
        return probe_credential(source) == Presence::stored;
    };
    const auto account = account_for(ref.kind);
    // An address that couldn't be had, or a kind without an account, only means no warm-up.
    if (!address || !account) return;
    // Google can be reached in two ways, so either a stored login or a stored Gemini key is
    // enough.
    if (is_there(source_of(*account)) ||
        (ref.kind == ProviderKind::google && is_there(CredentialSource::gemini_api_key)))
        if (auto url = Url::parse(*address)) http::Client::shared().warm_up(*url);
}

}  // namespace

std::shared_ptr<Provider> select_provider(const ProviderRef& ref,
                                          std::shared_ptr<const config::ActiveSettings> settings) {
    switch (ref.kind) {
        case ProviderKind::gateway: return select_gateway(std::move(settings));
        // A connection is built from the settings as they are at this moment, while the gateway is
        // handed the live settings and can follow later changes.
        case ProviderKind::connection: return select_connection(ref, settings->now()->settings);
        case ProviderKind::google: warm_up_account(ref, gemini_base_url()); return make_google_provider();
        case ProviderKind::codex:
        case ProviderKind::grok:
            warm_up_account(ref, subscription_address(ref.kind));
            return make_subscription_provider(ref.kind);
    }
    return nullptr;
}

}  // namespace zelk::providers
