#include "engine/server/model_list.h"

#include "base/trace/trace.h"
#include "engine/server/open_sessions.h"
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

// Without a provider, the one that `ref` names: nobody connects to it only to find that the person has no
// account there.
Result<Models> load(std::shared_ptr<providers::Provider> provider, const ProviderRef& ref,
                    const std::shared_ptr<config::ActiveSettings>& settings, const Cancel& cancel,
                    Deadline until = {}) {
    auto credential = TRY(providers::resolve_provider_credential(
        ref, settings->now()->settings, std::nullopt, providers::RefreshPolicy::if_needed, nullptr, cancel));
    if (credential && !provider) provider = providers::select_provider(ref, settings);
    if (!credential || !provider) return fail("MissingCredentials");
    return provider->load_models(*credential, cancel, until);
}

void tell_choices(ServerState& server, ActiveSession& session) {
    std::string options = config_options(session);
    if (options == session.options) return;
    (void)server.client.update(session.id(), config_options_changed(options));
    session.options = std::move(options);
}

// What the session's own provider lists.
void take(ServerState& server, const std::string& session_id, const ProviderRef& provider, Models models) {
    ActiveSession* session = find_session(server, session_id);
    if (!session || session->agent()->route.model.provider != provider) return;
    session->models = std::move(models);
    tell_choices(server, *session);
}

// What another one does: one that fails keeps what it had, and one that can't be used has nothing.
void note_other(ServerState& server, ProviderKind kind, const Result<Models>& models) {
    constexpr int64_t kGoodMs = 300'000, kBadMs = 60'000;
    OtherModels::Listed& listed = server.others.by_provider[kind];
    const bool unusable = !models && models.error() == "MissingCredentials";
    listed.next_ms = monotonic_ms() + (models ? kGoodMs : kBadMs);
    if (models || unusable) listed.models.clear();
    if (models)
        for (const providers::ModelInfo& model : *models) listed.models.push_back(model.id);
}

void take_other(ServerState& server, ProviderKind kind, const Result<Models>& models) {
    note_other(server, kind, models);
    for (const auto& [id, session] : server.sessions) tell_choices(server, *session);
}

// Those that are to be asked now: nobody asks them twice meanwhile.
std::vector<ProviderKind> due_others(ServerState& server, ProviderKind own) {
    std::vector<ProviderKind> due;
    for (ProviderKind kind :
         {ProviderKind::gateway, ProviderKind::google, ProviderKind::codex, ProviderKind::grok}) {
        if (kind == own) continue;
        int64_t& next_ms = server.others.by_provider[kind].next_ms;
        if (next_ms > monotonic_ms()) continue;
        next_ms = INT64_MAX;
        due.push_back(kind);
    }
    return due;
}

}  // namespace

void update_models(ServerState& server, ActiveSession& session, const Cancel& cancel, int64_t patience_ms) {
    if (!can_list(session)) return;
    const auto agent = session.agent();
    const UntilLeft until_left(server.client, cancel);
    auto models = load(agent->route.provider, agent->route.model.provider, agent->settings, until_left.stop,
                       Deadline::in_ms(patience_ms));
    if (models)
        session.models = std::move(*models);
    else
        trace("acp", "no list of models: {}", models.error().name);
}

void await_choices(ServerState& server, ActiveSession& session, const Cancel& cancel) {
    if (server.abilities->option_updates) return;
    const auto settings = session.agent()->settings;
    const UntilLeft until_left(server.client, cancel);
    auto ask = [&](ProviderKind kind, Deadline until) {
        return load(nullptr, {.kind = kind, .connection = {}, .binding = {}}, settings, until_left.stop,
                    until);
    };
    const std::vector<ProviderKind> others = due_others(server, session.agent()->route.model.provider.kind);
    for (ProviderKind kind : others) (void)ask(kind, Deadline::in_ms(0));  // they all begin to answer
    update_models(server, session, cancel);
    const Deadline until = Deadline::in_ms(kPatienceMs);
    for (ProviderKind kind : others) note_other(server, kind, ask(kind, until));
}

void list_models(ServerState& server, ActiveSession& session) {
    if (!server.abilities->option_updates) return;
    const ProviderRef own = session.agent()->route.model.provider;
    const auto settings = session.agent()->settings;
    if (session.models.empty() && can_list(session)) {
        auto work = [&server, id = session.id(), provider = session.agent()->route.provider, settings, own,
                     cancel = session.closing] {
            auto models = load(provider, own, settings, cancel);
            if (!models) return trace("acp", "no list of models: {}", models.error().name);
            server.queue.post([&server, id, own, models = std::move(*models)]() mutable {
                take(server, id, own, std::move(models));
            });
        };
        session.listing.join();
        if (auto started = Thread::start("acp-models", std::move(work)))
            session.listing = std::move(*started);
    }
    const std::vector<ProviderKind> others = due_others(server, own.kind);
    if (others.empty()) return;
    auto work = [&server, settings, others, cancel = session.closing] {
        for (ProviderKind kind : others) {
            const ProviderRef other{.kind = kind, .connection = {}, .binding = {}};
            auto models = load(nullptr, other, settings, cancel);
            if (cancel.requested())
                server.queue.post([&server, kind] { server.others.by_provider[kind].next_ms = 0; });
            else
                server.queue.post(
                    [&server, kind, models = std::move(models)] { take_other(server, kind, models); });
        }
    };
    session.listing_others.join();  // none is due while it runs
    if (auto started = Thread::start("acp-others", std::move(work)))
        session.listing_others = std::move(*started);
}

}  // namespace zelk::server
