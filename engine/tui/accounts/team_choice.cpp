#include <fmt/format.h>

#include <algorithm>
#include <memory>

#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/providers/account/plan.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/face.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {
namespace {

using providers::Account;
using providers::Team;
using Source = CredentialSource;
using Teams = std::vector<Team>;

// Teams that could be used before and can't be with the new login.
std::string lost_teams(const std::vector<Team>& before, const std::vector<Team>& now, size_t& count) {
    std::string text;
    for (const Team& old : before) {
        const auto found = std::ranges::find(now, old.id, &Team::id);
        if (old.access != Team::Access::usable || (found != now.end() && found->selectable())) continue;
        text += fmt::format("{}{}: {}", count++ ? "; " : "", team_name(old),
                            found == now.end() ? "not in the team list" : providers::team_label(*found));
    }
    return text;
}

// Whether the team that is saved now has the gateway's plan, for people; empty where it hasn't.
std::string plan_of_saved_team(const config::Settings& settings, const Cancel& cancel) {
    const auto credential = providers::resolve_provider_credential(
        {}, settings, Source::zelk_login, providers::RefreshPolicy::stored, nullptr, cancel);
    if (!credential || !*credential) return {};
    return providers::plan_line(
        providers::find_out_plan(**credential, settings, Deadline::in_ms(1500), cancel));
}

// When Sorvane serves none of them: why. Empty else, also where a sign-in to one of them could help.
std::string refusal_of_all(const Teams& teams) {
    using Access = Team::Access;
    const auto refused = [](const Team& team) { return team.access == Access::refused; };
    const auto not_accepted = [&](const Team& team) {
        return refused(team) && team.refusal == Team::Refusal::login_not_accepted;
    };
    if (std::ranges::any_of(teams, not_accepted) && std::ranges::all_of(teams, [&](const Team& team) {
            return not_accepted(team) || team.access == Access::needs_sign_in;
        }))
        return "Sorvane did not accept this zelk login for any team (HTTP 401). Run /login to sign in again.";
    if (teams.empty() || !std::ranges::all_of(teams, refused)) return {};
    std::string text = "None of your Brantel teams can use Sorvane with this login.";
    for (const Team& team : teams) {
        const bool tells_status =
            team.refusal == Team::Refusal::no_access || team.refusal == Team::Refusal::refused;
        text += fmt::format("\n{}: {}{}", team.name, providers::team_label(team),
                            tells_status ? fmt::format(" (HTTP {})", team.http_status) : "");
    }
    return text;
}

// Shows at once what teams there are, and soon which of them Sorvane serves.
class TeamMenu : public Menu {
public:
    using Chosen = std::function<void(const Teams&, size_t)>;
    TeamMenu(Loop& loop, Teams teams, std::optional<size_t> current, Chosen chosen)
        : TeamMenu(loop, std::make_shared<Teams>(std::move(teams)), current, std::move(chosen)) {}

    void check(const Secret& token, std::function<void(const Teams&)> told) {
        (void)jobs_.start("teams",
                          [this, token, told, teams = *teams_](const Jobs::Running& cancel) -> Jobs::Done {
                              auto checked = std::make_shared<Teams>(teams);
                              if (auto done = providers::check_teams(*checked, token, cancel); !done)
                                  return [] {};
                              return [this, told, checked] {
                                  *teams_ = *checked;
                                  renew(team_list(*teams_, current_));
                                  told(*teams_);
                              };
                          });
    }

private:
    TeamMenu(Loop& loop, std::shared_ptr<Teams> teams, std::optional<size_t> current, Chosen chosen)
        : Menu("Brantel team", selected(*teams, current),
               [teams, chosen = std::move(chosen)](const ListView::Item& item) {
                   chosen(*teams, std::get<uint64_t>(item.value) - 1);
               }),
          teams_(teams),
          current_(current),
          jobs_(loop) {}

    static ListView selected(const Teams& teams, std::optional<size_t> current) {
        ListView list = team_list(teams, current);
        if (current) list.select(uint64_t(*current + 1));
        return list;
    }

    const std::shared_ptr<Teams> teams_;
    const std::optional<size_t> current_;
    Jobs jobs_;
};

}  // namespace

void Accounts::open_teams() const {
    later("teams", [*this](const Cancel& cancel) -> Jobs::Done {
        auto login = std::make_shared<Result<providers::LoginTeams>>(providers::load_teams(cancel));
        return [*this, login] {
            if (*login && !(*login)->teams.empty())
                return offer_teams(std::move((*login)->teams), (*login)->current, (*login)->token);
            if (*login) return say(Tone::info, "auth", "No Brantel teams are available for this account.");
            trace("auth", "no teams: {}", (*login).error().name);
            say(Tone::error, "auth",
                (*login).error() == "NoSession"
                    ? "The zelk login session is no longer available. Sign in to change teams."
                    : "Could not load Brantel teams. The current team is unchanged.");
        };
    });
}

void Accounts::offer_teams(Teams teams, std::optional<size_t> current, const Secret& token) const {
    auto chosen = [*this, current, token](const Teams& all, size_t place) {
        const Team& team = all[place];
        if (team.access == Team::Access::refused) {
            say(Tone::error, "auth", providers::team_refusal(team));
            return offer_teams(all, current, token);  // the list stays open
        }
        if (team.access != Team::Access::needs_sign_in) return choose_team(team, place == current, token);
        say(Tone::info, "auth",
            fmt::format("{} {}. The current team stays until then; Esc cancels.", team_name(team),
                        team.needs_sso
                            ? "uses SAML single sign-on. Sign in with SSO on the Brantel page, then "
                              "approve zelk"
                            : "needs you to sign in to it again. Sign in on the Brantel page, then "
                              "approve zelk"));
        sign_in(Account::brantel, TeamWish{team, all});
    };
    const bool known =
        std::ranges::none_of(teams, [](const Team& team) { return team.access == Team::Access::unchecked; });
    auto menu = std::make_unique<TeamMenu>(face_.loop, std::move(teams), current, chosen);
    if (!known && !face_.settings->now()->settings.gateway_endpoint)
        menu->check(token, [*this](const Teams& all) {
            if (const std::string text = refusal_of_all(all); !text.empty()) say(Tone::warning, "auth", text);
        });
    face_.layers.open(std::move(menu));
}

void Accounts::signed_in_to_team(const TeamWish& wish, const providers::SignedIn& result) const {
    const auto team = std::ranges::find(result.teams, wish.team.id, &Team::id);
    if (result.saved) {
        size_t count = 0;
        if (const std::string lost = lost_teams(wish.before, result.teams, count); count)
            say(Tone::warning, "auth",
                fmt::format("With the new login, zelk cannot use {} as before: {}.",
                            count == 1 ? "this team" : "these teams", lost));
        say(Tone::success, {}, fmt::format("Changed Brantel team to {}.", team_name(wish.team)));
        return take_credential(Source::zelk_login);
    }
    std::string text = "The sign-in finished, but zelk kept the current team.";
    if (team == result.teams.end())
        text = fmt::format(
            "The sign-in finished, but that Brantel account has no team {}. Sign in with the "
            "account that belongs to the team. The current team is unchanged.",
            team_name(wish.team));
    else if (team->access == Team::Access::refused)
        text = providers::team_refusal(*team) + " The current team is unchanged.";
    else if (team->access == Team::Access::needs_sign_in)
        text = fmt::format(
            "The sign-in finished, but Brantel still limits {} for this login. Ask a team owner "
            "to check your {}access. The current team is unchanged.",
            team_name(*team), team->needs_sso ? "SAML " : "");
    say(Tone::error, "auth", text);
}

void Accounts::choose_team(const Team& team, bool current, const Secret& token) const {
    if (busy())
        return say(Tone::info, "provider",
                   "Provider switching is unavailable until active and queued work finishes.");
    const bool own_endpoint = face_.settings->now()->settings.gateway_endpoint.has_value();
    later("team",
          [*this, team, current, token, own_endpoint,
           settings = face_.settings->now()](const Cancel& cancel) -> Jobs::Done {
              auto checked = std::make_shared<Team>(team);
              Result<void> saved;
              if (!own_endpoint) saved = providers::check_team(*checked, token, cancel);
              if (saved && checked->access != Team::Access::refused)
                  saved = providers::save_team(*checked, token, cancel);
              std::string plan;
              if (saved && !own_endpoint) plan = plan_of_saved_team(settings->settings, cancel);
              return [*this, checked, current, saved, plan] {
                  if (checked->access == Team::Access::refused)
                      return say(Tone::error, "auth", providers::team_refusal(*checked));
                  if (!saved) {
                      trace("auth", "the team stays: {}", saved.error().name);
                      const bool changed = saved.error() == "NoSession" || saved.error() == "SessionChanged";
                      return say(Tone::error, "auth",
                                 changed
                                     ? "The zelk login session changed before the team could be saved."
                                     : "Could not change the Brantel team. The current team is unchanged.");
                  }
                  say(Tone::success, {},
                      fmt::format("{} {}.", current ? "Using Brantel team" : "Changed Brantel team to",
                                  team_name(*checked)),
                      plan);
                  if (checked->access == Team::Access::busy)
                      say(Tone::warning, "auth",
                          fmt::format(
                              "Sorvane is busy and didn't say whether {} may use it; zelk switched to it and "
                              "retries on your next prompt.",
                              team_name(*checked)));
                  take_credential(Source::zelk_login);
              };
          });
}

}  // namespace zelk::tui
