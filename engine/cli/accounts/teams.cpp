/*
 * Carries out `zelk teams`, which switches the Brantel team that requests are billed to. run_teams
 * turns away arguments and host-managed authentication, installs the interrupt guard and calls
 * run. change_team loads the teams, asks for one, checks its access and saves it; run then reports
 * the choice and makes the zelk login the credential source in the user's settings. The team is
 * saved before the settings, so a failure in the second step leaves the team changed, and its
 * message says so.
 */
#include "engine/cli/accounts/teams.h"

#include <fmt/format.h>

#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/cli/accounts/sign_in_prompt.h"
#include "engine/cli/accounts/team_prompt.h"
#include "engine/cli/console.h"
#include "engine/cli/interrupt.h"
#include "engine/config/settings.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/teams.h"

namespace zelk::cli {
namespace {

using providers::Team;

Result<void> complain(std::string_view message) {
    return write_err(fmt::format("zelk teams: {}\n", message));
}

// The views point to string literals, so they outlive the call. Errors without a row get the
// general sentence at the end.
std::string_view failure_text(std::string_view error) {
    struct Row {
        std::string_view name, text;
    };
    static constexpr Row kRows[] = {
        {"NoSession", "run zelk login first"},
        {"CredentialRefreshRejected", "run zelk login first"},
        {"SessionChanged", "authentication changed; try again"},
        {"TeamRequestFailed", "failed to list Brantel teams"},
        {"InvalidTeamsResponse", "failed to list Brantel teams"},
        {"AccessDenied", "authorization denied"},
        {"InvalidTeamSelection", "no team selected"},
        {"TeamNeedsSignIn",
         "the selected team needs its own sign-in, such as SAML single sign-on; choose it with /login in "
         "zelk"},
        {"TeamValidationFailed", "selected team could not access Sorvane"},
        {"TeamUnanswered", "Sorvane didn't answer for the selected team; try again in a moment"},
    };
    // Comes before the table, whose advice to run zelk login would lead nowhere in a build without
    // an issuer for Brantel.
    if (error == "NoSession" && !providers::issuer_of(providers::Account::brantel))
        return "this build of zelk can't sign in to Brantel, where teams are";
    for (const Row& row : kRows)
        if (row.name == error) return row.text;
    return "failed to switch team";
}

// The team that requests are billed to from now on.
Result<Team> change_team(const Cancel& cancel) {
    providers::LoginTeams login = TRY(providers::load_teams(cancel));
    const size_t chosen = TRY(ask_for_team(login.teams, login.current, cancel));
    // Only this element is moved out; login.token is still needed for the check and the save.
    Team team = std::move(login.teams[chosen]);
    // What the list already says about access is settled first, so such a team costs no request
    // and is never saved.
    if (team.access == Team::Access::needs_sign_in) return fail("TeamNeedsSignIn");
    if (team.access == Team::Access::refused) return fail("TeamValidationFailed");
    const auto settings = config::load_settings({}, {.ignore_provider = true});
    // Settings that fail to load count as having no gateway endpoint, so the team is still
    // checked.
    if (!settings || !settings->settings.gateway_endpoint) {  // else Sorvane isn't asked
        TRY(providers::check_team(team, login.token, cancel));
        // The access is read again because the check can have changed it. A clear refusal gets its
        // own error, and anything else short of usable counts as no answer.
        if (team.access == Team::Access::refused) return fail("TeamValidationFailed");
        if (team.access != Team::Access::usable) return fail("TeamUnanswered");
    }
    // Reached only after the tests above, so a failed switch leaves the saved team as it was.
    TRY(providers::save_team(team, login.token, cancel));
    return team;
}

Result<int> run(const Cancel& cancel) {
    const auto team = change_team(cancel);
    if (!team) {
        if (is_farewell(team.error())) return std::unexpected(team.error());
        trace("auth", "the team stays: {}", team.error().name);
        // After a cancel the command ends without a message but still with status 1.
        if (!cancel.requested()) TRY(complain(failure_text(team.error().name)));
        return 1;
    }
    TRY(write_out(printable(fmt::format("Selected Brantel team: {} ({}).", team->name, team->slug)) + "\n"));
    config::UserChange change;
    change.set("credential_source", config::credential_source_word(CredentialSource::zelk_login));
    // The switch itself has succeeded by now, yet the status is 1, so a script can tell that the
    // credential choice wasn't saved.
    if (auto written = config::write_settings(change); !written) {
        trace("auth", "the login isn't the saved choice: {}", written.error().name);
        TRY(complain("changed the team, but failed to save the zelk login as the credential"));
        return 1;
    }
    return 0;
}

}  // namespace

Result<int> run_teams(const Invocation& invocation) {
    if (!invocation.words.empty()) {
        TRY(write_err("usage: zelk teams\n"));
        return 2;
    }
    // There is nothing to switch here, but that isn't an error, so the status is 0.
    if (invocation.host_managed) {
        TRY(write_out("Authentication is managed by the host.\n"));
        return 0;
    }
    // Installed before run, so that its cancel reaches both the requests and the prompt.
    const auto interrupts = TRY(InterruptGuard::install());
    return interrupts->status_of(run(interrupts->cancel()));
}

}  // namespace zelk::cli
