#include "base/net/http_client.h"
#include "base/sync/published.h"
#include "engine/providers/active_settings.h"
#include "engine/providers/direct/connection.h"
#include "engine/providers/gateway/gateway.h"

namespace zelk::providers {
namespace {

Published<config::Settings>& published() {
    static Published<config::Settings> settings;
    return settings;
}

std::shared_ptr<Provider> select_connection(const ProviderRef& ref) {
    auto settings = active_settings();
    auto bound = config::bind_provider(ref, settings->connections);
    if (!bound) return nullptr;
    const config::Connection* connection = config::find_connection(settings->connections, ref.connection);
    if (auto url = Url::parse(connection->base_url)) http::Client::shared().warm_up(*url);
    return make_connection_provider(*connection);
}

}  // namespace

void use_settings(config::Settings settings) { published().set(std::move(settings)); }
std::shared_ptr<const config::Settings> active_settings() { return published().get(); }

std::shared_ptr<Provider> select_provider(const ProviderRef& ref) {
    switch (ref.kind) {
        case ProviderKind::gateway: return select_gateway();
        case ProviderKind::connection: return select_connection(ref);
        default: return nullptr;
    }
}

}  // namespace zelk::providers
