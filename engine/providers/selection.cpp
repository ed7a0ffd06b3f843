#include "base/net/http_client.h"
#include "engine/config/active_settings.h"
#include "engine/providers/direct/connection.h"
#include "engine/providers/gateway/gateway.h"

namespace zelk::providers {
namespace {

std::shared_ptr<Provider> select_connection(const ProviderRef& ref, const config::Settings& settings) {
    auto bound = config::bind_provider(ref, settings.connections);
    if (!bound) return nullptr;
    const config::Connection* connection = config::find_connection(settings.connections, ref.connection);
    if (auto url = Url::parse(connection->base_url)) http::Client::shared().warm_up(*url);
    return make_connection_provider(*connection);
}

}  // namespace

std::shared_ptr<Provider> select_provider(const ProviderRef& ref,
                                          std::shared_ptr<const config::ActiveSettings> settings) {
    switch (ref.kind) {
        case ProviderKind::gateway: return select_gateway(std::move(settings));
        case ProviderKind::connection: return select_connection(ref, settings->now()->settings);
        default: return nullptr;
    }
}

}  // namespace zelk::providers
