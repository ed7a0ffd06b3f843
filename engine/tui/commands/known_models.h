#pragma once
#include <functional>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::tui {

class AgentTab;

// The models that an agent's provider offers, as far as it has told yet.
class KnownModels {
public:
    explicit KnownModels(AgentTab& tab) : tab_(tab) {}

    void ask();  // once its session is open, and when it has another provider

    const std::vector<providers::ModelInfo>& listed() const { return models_; }
    bool loading() const { return loading_; }
    unsigned lists_read() const { return lists_read_; }  // another number: they may be others
    void when_listed(std::function<void()> f) { waits_ = std::move(f); }  // the last one to ask

    providers::ModelInfo info(std::string_view model) const;  // also of one that isn't listed
    const providers::ModelInfo* find(std::string_view query) const;
    bool lists_all() const;  // what isn't listed isn't there

private:
    AgentTab& tab_;
    ProviderRef of_;
    std::vector<providers::ModelInfo> models_;
    std::function<void()> waits_;
    bool loading_{};
    unsigned lists_read_{};
};

}  // namespace zelk::tui
