/*
 * Lets the person change the Brantel team. open_teams loads the list in a job, then either takes a
 * named team or opens a TeamMenu, which asks in the background which teams Sorvane serves. Both
 * lead to take_team, which refuses, asks for a new sign-in that ends in signed_in_to_team, or goes
 * on to choose_team. That one checks and saves the team in a job before the credential is taken
 * up, and picks another model if the team lacks the present one. Jobs work on copies, and their
 * closures bring the results back.
 */
#include <fmt/format.h>

#include <algorithm>
#include <memory>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/model_choice.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/offered_models.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {
namespace {

using providers::Account;
using providers::Team;
using Source = CredentialSource;
using Teams = std::vector<Team>;

// Teams that could be used before and can't be with the new login.
std::string lost_teams(const std::vector<Team>& before, const std::vector<Team>& now, size_t& count) {
    // `count` must come in as 0: it also decides whether "; " is put in front. Two lost teams give
    // "A: not in the team list; B: …" and a count of 2.
    std::string text;
    for (const Team& old : before) {
        const auto found = std::ranges::find(now, old.id, &Team::id);
        // A team that wasn't usable before is no loss, and one that can still be selected isn't
        // either. What remains is missing from the new list or present but not selectable.
        if (old.access != Team::Access::usable || (found != now.end() && found->selectable())) continue;
        text += fmt::format("{}{}: {}", count++ ? "; " : "", team_name(old),
                            found == now.end() ? "not in the team list" : providers::team_label(*found));
    }
    return text;
}

// Whether the team that is saved now has the gateway's plan, for people; empty where it hasn't.
std::string plan_of_saved_team(const config::Settings& settings, const Cancel& cancel) {
    // Reads the credential as it is stored, so it must run after save_team; before that it would
    // tell the plan of the old team.
    const auto credential = providers::resolve_provider_credential(
        {}, settings, Source::zelk_login, providers::RefreshPolicy::stored, nullptr, cancel);
    if (!credential || !*credential) return {};
    // The plan only adds to the success message, so the wait for it is limited to 1500 ms.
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
    // One team with a login that was not accepted is enough if the others are the same or need a
    // sign-in, since a new login answers both. Add a team refused for another reason and this
    // fails; if all are refused, the list below is given instead.
    if (std::ranges::any_of(teams, not_accepted) && std::ranges::all_of(teams, [&](const Team& team) {
            return not_accepted(team) || team.access == Access::needs_sign_in;
        }))
        return "Sorvane did not accept this zelk login for any team (HTTP 401). Run /login to sign in again.";
    // The test for empty is needed because all_of is true for an empty list, which would otherwise
    // blame Sorvane for having no teams.
    if (teams.empty() || !std::ranges::all_of(teams, refused)) return {};
    std::string text = "None of your Brantel teams can use Sorvane with this login.";
    for (const Team& team : teams) {
        // The status is added only for these two refusals; for others the label stands alone.
        const bool tells_status =
            team.refusal == Team::Refusal::no_access || team.refusal == Team::Refusal::refused;
        text += fmt::format("\n{}: {}{}", cut_printable(team.name, 256), providers::team_label(team),
                            tells_status ? fmt::format(" (HTTP {})", team.http_status) : "");
    }
    return text;
}

// Of a team that Sorvane didn't answer for, whether or not it was taken all the same.
std::string unchecked_text(const Team& team, bool taken) {
    const std::string name = team_name(team);
    // A status other than 0 means that Sorvane answered without deciding; 0 means that no answer
    // came, so the advice is about the network.
    if (team.http_status)
        return fmt::format(
            "Sorvane is busy (HTTP {}) and did not say whether {} may use it, so zelk {}", team.http_status,
            name,
            taken ? "could not check the team; zelk switched to it and retries on your next prompt."
                  : "did not switch to Sorvane. Try again in a moment. The current team and provider are "
                    "unchanged.");
    return fmt::format("zelk could not reach Sorvane to check {}, {}", name,
                       taken ? "but zelk switched to it; check your network connection if your next prompt "
                               "fails."
                             : "so it did not switch to Sorvane. Check your network connection or firewall.");
}

// By its name or short name; the number of teams: none is called so.
size_t find_team(const Teams& teams, std::string_view named) {
    // The first match in list order wins, by short name or full name and regardless of case.
    const auto found = std::ranges::find_if(teams, [&](const Team& team) {
        return equal_ignoring_case(team.slug, named) || equal_ignoring_case(team.name, named);
    });
    // No match gives teams.size(), so callers must compare before they index.
    return static_cast<size_t>(found - teams.begin());
}

// Shows at once what teams there are, and soon which of them Sorvane serves.
class TeamMenu : public Menu {
public:
    using Chosen = std::function<void(const Teams&, size_t)>;
    // Puts the teams in shared storage before the base class is built: the callback given to Menu
    // needs them, and the member teams_ doesn't exist yet at that point.
    TeamMenu(Loop& loop, Teams teams, std::optional<size_t> current, Chosen chosen)
        : TeamMenu(loop, std::make_shared<Teams>(std::move(teams)), current, std::move(chosen)) {}

    // The job checks a copy while the menu goes on showing the old list. `told` is called only
    // after a check that succeeded, once the menu shows the new state.
    void check(const Secret& token, std::function<void(const Teams&)> told) {
        (void)jobs_.start("teams",
                          [this, token, told, teams = *teams_](const Jobs::Running& cancel) -> Jobs::Done {
                              auto checked = std::make_shared<Teams>(teams);
                              // If the check fails, the list stays open as it was and nothing is
                              // said.
                              if (auto done = providers::check_teams(*checked, token, cancel); !done)
                                  return [] {};
                              // Writes into the shared vector instead of replacing it, so the
                              // callback that Menu holds sees the checked teams as well.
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
                   // Item values are the place plus 1: value 3 is the team at index 2. selected()
                   // adds the same 1, and both must agree with team_list.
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

    // Shared with the callback in the base class, so both read one list.
    const std::shared_ptr<Teams> teams_;
    const std::optional<size_t> current_;
    // Declared last and so destroyed first, before the members that its closures reach through
    // `this`.
    Jobs jobs_;
};

// The team may not have the model that is in use: then the one to go on with, else nothing.
std::string model_of_team(providers::Provider& provider, const config::Settings& settings,
                          const std::string& now, const Cancel& cancel) {
    // An empty result means that the model stays. That is also the answer when the list has no
    // source or is empty, since then nothing shows that the model is missing.
    const auto offered = providers::offered_models(provider, settings, cancel);
    auto has = [&](const std::string& model) {
        return contains(offered.models, model, &providers::ModelInfo::id);
    };
    if (!offered.source || offered.models.empty() || has(now)) return {};
    const auto usual = config::default_model(settings, {});
    // With "b" and "c" offered and "a" in use, a default of "c" gives "c"; a default of "d", or
    // none, gives "b", the first offered.
    return usual && has(*usual) ? *usual : offered.models.front().id;
}

}  // namespace

// `named` may be empty, which means that the list is shown. A name that fits no team shows the
// list too, without an error.
void Accounts::open_teams(std::string_view named) const {
    // Kept to compare when the list arrives: a later choose(), as in log_out or choose_team, makes
    // this one outdated.
    const unsigned choice = face_.kept<AccountDesk>().choose();
    // The name is copied into a string because the view's text need not outlive this call, and the
    // job does.
    later("teams", [*this, choice, named = std::string(named)](const Cancel& cancel) -> Jobs::Done {
        auto login = std::make_shared<Result<providers::LoginTeams>>(providers::load_teams(cancel));
        return [*this, login, choice, named] {
            // Whoever has gone on to something else meanwhile isn't called back.
            if (!face_.kept<AccountDesk>().is_last(choice) || face_.layers.menu_open())
                return trace("auth", "the list of teams came too late");
            if (*login && (*login)->teams.empty())
                return say(Tone::info, "auth", "No Brantel teams are available for this account.");
            if (*login && !named.empty()) {
                const Teams& teams = (*login)->teams;
                const size_t place = find_team(teams, named);
                if (place < teams.size()) return take_team(teams, place, (*login)->current, (*login)->token);
            }
            if (*login) return offer_teams(std::move((*login)->teams), (*login)->current, (*login)->token);
            trace("auth", "no teams: {}", (*login).error().name);
            // Without a session a named team leads straight to the sign-in; without a name the
            // person is only told, as they asked for a list.
            if ((*login).error() == "NoSession" && !named.empty()) return sign_in(Account::brantel);
            say(Tone::error, "auth",
                (*login).error() == "NoSession"
                    ? "The zelk login session is no longer available. Sign in to change teams."
                : named.empty() ? "Could not load Brantel teams. The current team is unchanged."
                                : "Could not reach Brantel to list teams. The current team is unchanged.");
        };
    });
}

// Called again by its own callback after a refused team. The list passed on then is the menu's
// own, with what a check has found.
void Accounts::offer_teams(Teams teams, std::optional<size_t> current, const Secret& token) const {
    auto chosen = [*this, current, token](const Teams& all, size_t place) {
        take_team(all, place, current, token);
        if (all[place].access == Team::Access::refused) offer_teams(all, current, token);  // it stays open
    };
    // One unchecked team is enough to have the whole list checked again.
    const bool known = !contains(teams, Team::Access::unchecked, &Team::access);
    auto menu = std::make_unique<TeamMenu>(face_.loop, std::move(teams), current, chosen);
    // With an endpoint of one's own Sorvane isn't asked. The check may start before the menu is
    // handed over: moving the unique_ptr leaves the menu at the same address, so the job's `this`
    // stays good.
    if (!known && !face_.settings->now()->settings.gateway_endpoint)
        menu->check(token, [*this](const Teams& all) {
            if (const std::string text = refusal_of_all(all); !text.empty()) say(Tone::warning, "auth", text);
        });
    face_.layers.open(std::move(menu));
}

// As far as it can be used: else it is said why, or signed in to once more.
void Accounts::take_team(const Teams& teams, size_t place, std::optional<size_t> current,
                         const Secret& token) const {
    const Team& team = teams[place];
    if (team.access == Team::Access::refused) return say(Tone::error, "auth", providers::team_refusal(team));
    // Unchecked and busy teams pass as well; choose_team asks Sorvane about them again. `place ==
    // current` is false when there is no current team.
    if (team.access != Team::Access::needs_sign_in) return choose_team(team, place == current, token);
    if (!may_sign_in(Account::brantel)) return;
    say(Tone::info, "auth",
        fmt::format("{} {}. The current team stays until then; Esc cancels.", team_name(team),
                    team.needs_sso ? "uses SAML single sign-on. Sign in with SSO on the Brantel page, then "
                                     "approve zelk"
                                   : "needs you to sign in to it again. Sign in on the Brantel page, then "
                                     "approve zelk"));
    // The wish carries the whole list as it was before, from which signed_in_to_team works out
    // what the new login has lost.
    sign_in(Account::brantel, TeamWish{team, teams});
}

// `result.saved` decides: if set, the team has changed and its credential is taken up; if not, the
// rest only finds the reason why the current one stayed.
void Accounts::signed_in_to_team(const TeamWish& wish, const providers::SignedIn& result) const {
    const auto team = std::ranges::find(result.teams, wish.team.id, &Team::id);
    if (result.saved) {
        size_t count = 0;
        // Told before the success, because a new login can open the wished team and close others
        // that worked.
        if (const std::string lost = lost_teams(wish.before, result.teams, count); count)
            say(Tone::warning, "auth",
                fmt::format("With the new login, zelk cannot use {} as before: {}.",
                            count == 1 ? "this team" : "these teams", lost));
        say(Tone::success, {}, fmt::format("Changed Brantel team to {}.", team_name(wish.team)));
        return take_credential(Source::zelk_login);
    }
    // Stands when the team is in the new list and neither refused nor in need of a sign-in, so
    // that no more exact reason is known.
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

// The job checks, saves, then looks up plan and model; the closure reports and takes up the
// credential. `current` changes only the wording: choosing the team already in use goes the same
// way.
void Accounts::choose_team(const Team& team, bool current, const Secret& token) const {
    if (busy() || busy_with(ProviderKind::gateway))
        return say(Tone::info, "provider",
                   "Provider switching is unavailable until active and queued work finishes.");
    // If true, the check, the plan and the choice of a model are left out, and the team is only
    // saved.
    const bool own_endpoint = face_.settings->now()->settings.gateway_endpoint.has_value();
    // Another provider is left only for a team that surely works.
    const bool strict = tab().model().provider.kind != ProviderKind::gateway;
    face_.kept<AccountDesk>().choose();
    change(
        "team",
        [*this, team, current, token, own_endpoint, strict, provider = tab().provider(),
         now = tab().model().model, settings = face_.settings->now()](const Cancel& cancel) -> Jobs::Done {
            // A copy of its own, because check_team writes its finding into it and the closure
            // reads that afterwards.
            auto checked = std::make_shared<Team>(team);
            Result<void> saved;
            if (!own_endpoint) saved = providers::check_team(*checked, token, cancel);
            const bool unchecked = checked->access == Team::Access::busy;
            // A busy Sorvane is no refusal. If the tab is on the gateway already, the team is
            // taken and a warning follows; coming from Codex, strict makes this false and nothing
            // is saved.
            const bool takes = checked->access != Team::Access::refused && !(strict && unchecked);
            if (saved && takes) saved = providers::save_team(*checked, token, cancel);
            std::string plan, model;
            // After the save, as plan_of_saved_team reads what is stored.
            if (saved && takes && !own_endpoint) {
                plan = plan_of_saved_team(settings->settings, cancel);
                // Only when the tab was on the gateway already: under strict, `provider` and `now`
                // belong to the provider being left and say nothing about the team's models.
                if (!strict && provider) model = model_of_team(*provider, settings->settings, now, cancel);
            }
            return [*this, checked, current, saved, plan, takes, unchecked, model] {
                // Asked before `saved`, so that a refusal is told with its own reason and not as a
                // failure to save.
                if (checked->access == Team::Access::refused)
                    return say(Tone::error, "auth", providers::team_refusal(*checked));
                if (!takes) return say(Tone::error, "auth", unchecked_text(*checked, false));
                if (!saved) {
                    trace("auth", "the team stays: {}", saved.error().name);
                    return say(
                        Tone::error, "auth",
                        saved.error() == "NoSession"
                            ? "The zelk login for this team list is no longer available. Run /login to sign "
                              "in again. The current team is unchanged."
                        : saved.error() == "SessionChanged"
                            ? "The zelk login session changed before the team could be saved."
                            : "Could not change the Brantel team. The current team is unchanged.");
                }
                // The success is told only in here, once it is known whether the login is really
                // in use; a saved team alone isn't enough.
                take_credential(Source::zelk_login, [*this, checked, current, plan, unchecked,
                                                     model](bool in_use) {
                    if (face_.settings->now()->settings.gateway_endpoint)
                        return say(Tone::info, "auth", gateway_endpoint_text());
                    if (!in_use)
                        return say(
                            Tone::error, "auth",
                            "Changed the Brantel team, but the zelk login credential could not be loaded.");
                    say(Tone::success, {},
                        fmt::format("{} {}.", current ? "Using Brantel team" : "Changed Brantel team to",
                                    team_name(*checked)),
                        plan);
                    // After the success, as it qualifies it: the team was taken without an answer
                    // from Sorvane.
                    if (unchecked) say(Tone::warning, "auth", unchecked_text(*checked, true));
                    if (!model.empty()) take_team_model(model);
                });
            };
        },
        "Switching team");
}

void Accounts::take_team_model(const std::string& model) const {
    // Asked again here because the tab is looked at only now, after the job; a model of the
    // gateway must not be set on another provider.
    if (tab().child() || tab().model().provider.kind != ProviderKind::gateway) return;
    SettingChange change{
        .agent = agent_,
        .about = "model",
        .model = tab().model(),
        .not_saved =
            "The Brantel team changed and a valid model was selected for this run, but the model "
            "preference could not be saved."};
    change.model->model = model;
    // Effort and the fast modes were chosen for the old model, so they go back to neutral values
    // along with the change.
    change.model->effort = "auto";
    change.model->fast_mode = change.model->ultrafast_mode = false;
    // Also saved as the preference. If that fails, the model still holds for this run, which is
    // what `not_saved` tells.
    change.values.model = config::SavedModel{"gateway", model};
    // Speaks to the tab it is handed, so the message lands where the change was made.
    change.made = [model](AgentTab& its) {
        tui::say(its, Tone::info, "model",
                 "The team has other models: zelk uses " + printable(model) + " now.");
    };
    face_.changes.request(std::move(change));
}

}  // namespace zelk::tui
