#include "engine/tui/commands/known_models.h"

#include <algorithm>
#include <utility>

#include "base/text/cut.h"
#include "base/text/fuzzy_match.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/tui/app/agent_tab.h"

namespace zelk::tui {

using providers::ModelInfo;

void KnownModels::ask() {
    const ProviderRef ref = tab_.model().provider;
    if (of_ != ref) {
        of_ = ref;
        models_.clear();
        loading_ = false;
        waits_ = nullptr;
    }
    if (loading_ || !models_.empty() || !tab_.provider()) return;
    auto started = tab_.jobs().start("models",
                                     [this, ref, provider = tab_.provider(),
                                      settings = tab_.settings()->now()](const Cancel& cancel) -> Jobs::Done {
                                         std::vector<ModelInfo> models;
                                         auto credential = providers::resolve_provider_credential(
                                             ref, settings->settings, std::nullopt,
                                             providers::RefreshPolicy::if_needed, nullptr, cancel);
                                         if (credential && *credential) {
                                             auto loaded = provider->load_models(**credential, cancel);
                                             if (loaded)
                                                 models = std::move(*loaded);
                                             else
                                                 trace("tui", "no list of models: {}", loaded.error().name);
                                         }
                                         return [this, ref, models = std::move(models)] {
                                             if (of_ != ref) return;
                                             loading_ = false;
                                             models_ = models;
                                             ++lists_read_;
                                             tab_.prompt().renew_list();
                                             if (auto waits = std::exchange(waits_, nullptr)) waits();
                                         };
                                     });
    loading_ = started && lists_all();  // else they are there at once
}

bool KnownModels::lists_all() const {
    const ProviderRef& provider = tab_.model().provider;
    if (provider.kind != ProviderKind::connection) return true;
    const auto now = tab_.settings()->now();
    const auto* connection = config::find_connection(now->settings.connections, provider.connection);
    return connection && connection->fetch_models;
}

ModelInfo KnownModels::info(std::string_view model) const {
    auto listed = std::ranges::find(models_, model, &ModelInfo::id);
    if (listed != models_.end()) return *listed;
    return tab_.provider() ? tab_.provider()->model_info(model) : ModelInfo{};
}

const ModelInfo* KnownModels::find(std::string_view query) const {
    const ModelInfo* best = nullptr;
    int rank = 0;
    for (const ModelInfo& info : models_) {
        if (equal_ignoring_case(info.id, query)) return &info;
        const MatchField fields[] = {{info.id}, {std::string_view(info.id).substr(info.id.rfind('/') + 1)}};
        auto match = fuzzy_match(query, fields);
        if (match && (!best || match->rank() > rank)) {
            best = &info;
            rank = match->rank();
        }
    }
    return best;
}

}  // namespace zelk::tui
