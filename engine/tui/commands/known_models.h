#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/offered_models.h"

namespace zelk::tui {

class AgentTab;

// The models that an agent's provider offers, as far as it has told yet.
class KnownModels {
public:
    explicit KnownModels(AgentTab& tab) : tab_(tab) {}

    // Once its session is open, when it has another provider, and when somebody looks: what is known shows at
    // once, and what is newer follows.
    void ask();
    void renew();  // the login is another one: it may have others

    const std::vector<providers::ModelInfo>& listed() const { return offered_.models; }
    const providers::OfferedModels& offered() const { return offered_; }
    bool loading() const { return loading_; }  // and nothing is there yet
    // Another number: they may be others.
    unsigned lists_read() const { return lists_read_; }

    // What the person wanted before the list was there; the last wish counts. It is for this conversation and
    // this login: else they are told that nothing came of it.
    void when_listed(std::string query, std::function<void()> f);
    // That text, for who tells it.
    std::optional<std::string> drop_wish(std::string_view why = "the chat, provider, or sign-in changed");

    providers::ModelInfo info(std::string_view model) const;  // also of one that isn't listed
    const providers::ModelInfo* find(std::string_view query) const;
    bool lists_all() const;  // what isn't listed isn't there

private:
    void forget();
    void take(const providers::OfferedModels& offered);

    AgentTab& tab_;
    ProviderRef of_;
    providers::OfferedModels offered_;
    struct Wish {
        std::string query;
        std::function<void()> f;
    };
    std::optional<Wish> wish_;
    bool loading_{}, asking_{};
    unsigned lists_read_{}, asked_{};
};

}  // namespace zelk::tui
