#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/tui/accounts/account_lists.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {

struct Face;

// What the errands about accounts know of each other.
class AccountDesk {
public:
    explicit AccountDesk(Face& face);

    // Each choice of the person counts: what an earlier one began changes nothing any more.
    unsigned choose() { return ++choices_; }
    bool is_last(unsigned choice) const { return choice == choices_; }

    // For as long as the answer lives, nobody else changes what is saved; null: somebody does.
    std::shared_ptr<void> change();

    // What the person waits for from then on, as in "Switching team"; empty: nothing that needs a word. They
    // may stop it.
    Cancel begin(std::string_view errand);
    bool stop();  // false: there is nothing to stop
    bool busy() const;
    std::string errand()
        const;  // "Switching team (3s) · esc cancels", once it has taken longer than a moment

    // For lists beside the composer, which are renewed when these are there. Null: not yet.
    const AccountFacts* facts();
    const std::vector<providers::Team>* teams();
    std::optional<size_t> team() const { return login_ ? login_->current : std::nullopt; }

private:
    Face& face_;
    unsigned choices_{};
    std::weak_ptr<void> changing_;
    std::string_view errand_;
    int64_t errand_since_ms_{};
    Cancel stopped_;
    std::optional<AccountFacts> facts_;
    std::optional<providers::LoginTeams> login_;
    int64_t looked_ms_{}, listed_ms_{};  // 0: never
    Jobs jobs_;
};

}  // namespace zelk::tui
