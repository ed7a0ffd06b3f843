/*
 * Holds what the errands about accounts share: who may change what is saved, what the person waits
 * for, and the last known facts and teams. Those two are read by jobs, and a job hands back a step
 * that stores the result and renews the shown list; callers meanwhile get the last answer, or
 * null. An errand can be stopped only while the token from change() lives.
 */
#include "engine/tui/accounts/account_desk.h"

#include <fmt/format.h>

#include <utility>

#include "base/sync/deadline.h"
#include "engine/agent/retry/status_line.h"
#include "engine/config/active_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"

namespace zelk::tui {
namespace {

// Saying yes also sets the time, so repeated calls start one job per period, even if that one is
// slow or fails. With a period of 3000 and a start at 10000, a call at 13000 is still told no and
// one at 13001 yes.
bool is_due(int64_t& last_ms, int64_t good_ms) {
    const int64_t now = monotonic_ms();
    return (last_ms == 0 || now - last_ms > good_ms) && (last_ms = now, true);
}

}  // namespace

AccountDesk::AccountDesk(Face& face) : face_(face), jobs_(face.loop) {}

// Only a weak reference stays here, so the claim ends by itself when the caller's last copy goes,
// whichever way the errand ends.
std::shared_ptr<void> AccountDesk::change() {
    if (!changing_.expired()) return nullptr;
    auto changing = std::make_shared<char>();
    changing_ = changing;
    return changing;
}

// The text is kept as a view and must outlive the errand, as a literal does. The new Cancel
// replaces the earlier one, which stop() no longer reaches.
Cancel AccountDesk::begin(std::string_view errand) {
    errand_ = errand;
    errand_since_ms_ = monotonic_ms();
    return stopped_ = Cancel();
}

// A second call for the same errand returns false, as its stop has been requested already.
bool AccountDesk::stop() {
    if (errand_.empty() || changing_.expired() || stopped_.requested()) return false;
    stopped_.request();
    return true;
}

bool AccountDesk::busy() const {
    return !errand_.empty() && (face_.agents.shown().choosing().running() || !changing_.expired());
}

// An errand shorter than 300 ms shows no text at all. Seconds are cut, not rounded: 3900 ms gives
// 3.
std::string AccountDesk::errand() const {
    constexpr int64_t kMomentMs = 300;
    const int64_t ms = monotonic_ms() - errand_since_ms_;
    if (!busy() || ms < kMomentMs) return {};
    return fmt::format("{} ({}) · esc cancels", errand_,
                       agent::wait_duration(static_cast<uint64_t>(ms) / 1000));
}

const AccountFacts* AccountDesk::facts() {
    constexpr int64_t kGoodMs = 3000;
    if (is_due(looked_ms_, kGoodMs))
        (void)jobs_.start("accounts",
                          [this, provider = face_.agents.shown().model().provider,
                           settings = face_.settings->now()](const Cancel& cancel) -> Jobs::Done {
                              // The look runs while this capture is filled, which is still within
                              // the job. The returned step only stores the result.
                              return [this, facts = look_at_accounts(provider, settings->settings, cancel)] {
                                  facts_ = facts;
                                  face_.agents.shown().prompt().renew_list();
                              };
                          });
    return facts_ ? &*facts_ : nullptr;
}

const std::vector<providers::Team>* AccountDesk::teams() {
    constexpr int64_t kGoodMs = 60'000;
    if (is_due(listed_ms_, kGoodMs))
        (void)jobs_.start("teams", [this](const Cancel& cancel) -> Jobs::Done {
            auto login = std::make_shared<Result<providers::LoginTeams>>(providers::load_teams(cancel));
            return [this, login] {
                // A failed load stores an empty answer, so teams() is no longer null and the list
                // stops saying that it loads. The next try comes with a call more than a minute
                // after this one began.
                login_ = *login ? std::move(**login) : providers::LoginTeams();
                face_.agents.shown().prompt().renew_list();
            };
        });
    return login_ ? &login_->teams : nullptr;
}

}  // namespace zelk::tui
