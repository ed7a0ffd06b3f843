#include "engine/server/model_list.h"

#include "base/trace/trace.h"
#include "engine/server/options.h"
#include "engine/server/updates.h"

namespace zelk::server {
namespace {

using Models = std::vector<providers::ModelInfo>;

bool can_list(const ActiveSession& session) {
    const ProviderRef provider = session.agent()->route.model.provider;
    if (provider.kind != ProviderKind::connection) return true;
    const auto now = session.agent()->settings->now();
    const auto* connection = config::find_connection(now->settings.connections, provider.connection);
    return connection && connection->fetch_models;
}

Result<Models> load(providers::Provider& provider, const config::Settings& settings, const ProviderRef& ref,
                    const Cancel& cancel) {
    auto credential = TRY(providers::resolve_provider_credential(
        ref, settings, std::nullopt, providers::RefreshPolicy::if_needed, nullptr, cancel));
    if (!credential) return fail("MissingCredentials");
    return provider.load_models(*credential, cancel);
}

void take(ServerState& server, const std::string& session_id, const ProviderRef& provider, Models models) {
    ActiveSession* session = server.session.get();
    if (!session || session->id() != session_id || session->agent()->route.model.provider != provider) return;
    session->models = std::move(models);
    std::string options = config_options(*session);
    if (options == session->options) return;
    (void)server.client.update(session_id, config_options_changed(options));
    session->options = std::move(options);
}

}  // namespace

void list_models(ServerState& server) {
    ActiveSession& session = *server.session;
    if (!server.abilities->option_updates || !session.models.empty() || !can_list(session)) return;
    auto work = [&server, id = session.id(), provider = session.agent()->route.provider,
                 settings = session.agent()->settings->now(), ref = session.agent()->route.model.provider,
                 cancel = session.closing] {
        auto models = load(*provider, settings->settings, ref, cancel);
        if (!models) return trace("acp", "no list of models: {}", models.error().name);
        server.queue.post([&server, id, ref, models = std::move(*models)]() mutable {
            take(server, id, ref, std::move(models));
        });
    };
    session.listing.join();
    if (auto started = Thread::start("acp-models", std::move(work))) session.listing = std::move(*started);
}

}  // namespace zelk::server
