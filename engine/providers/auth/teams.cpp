/*
 * Fetches the teams of a Brantel login, finds out which of them the gateway serves and saves the
 * chosen one. load_teams gets a credential, renewed where due, and list_teams reads the pages with
 * it; read_team already marks the teams that need another sign-in. The others stay unchecked until
 * check_team or check_teams asks for their models and judged turns the answer into a verdict. The
 * token in LoginTeams goes along to the checks and to save_team, which tells by it whether the
 * login has changed since.
 */
#include "engine/providers/auth/teams.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>

#include "base/json/json.h"
#include "base/sync/thread.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/issuer_request.h"
#include "engine/providers/auth/kept_team.h"
#include "engine/providers/auth/login_renewal.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/auth/session_login.h"
#include "engine/providers/errors.h"
#include "engine/providers/gateway/catalogue.h"

namespace zelk::providers {
namespace {

// Ends list_teams even when the server keeps naming a next page; the teams read until then are
// returned without an error.
constexpr int kMostPages = 10;
// Up to 16 teams are shared out among 4 threads, about four checks in a row for each.
constexpr size_t kMostChecked = 16, kAtOnce = 4;
constexpr int64_t kCheckMs = 4000;

// Asks with a limit of 1 MiB first and only for a larger answer once more with 4 MiB. The second
// try gets a new deadline, as the first one's 15 seconds have been running since it was set.
Result<IssuerAnswer> get_page(const std::string& address, const Secret& token, const Cancel& cancel) {
    http::Request request;
    request.url = TRY(Url::parse(address));
    request.headers = {{"Authorization", "Bearer " + std::string(token.reveal())},
                       {"Accept", "application/json"}};
    request.limits.total = Deadline::in_ms(15'000);
    request.limits.body_bytes = 1 << 20;
    auto answer = ask_issuer(request, cancel);
    if (!answer && answer.error() == "OAuthResponseTooLarge") {
        request.limits.total = Deadline::in_ms(15'000);
        request.limits.body_bytes = 4 << 20;
        answer = ask_issuer(request, cancel);
    }
    // The header holds a plain copy of the token, so it is wiped whether the request worked or
    // not.
    wipe(request.headers.front().value);
    return answer;
}

// Nothing: it has no id, or none that could stand in a request.
std::optional<Team> read_team(json::Value value) {
    Team team{.id = std::string(value["id"].text()), .slug = std::string(value["slug"].text())};
    if (!is_team_name(team.id) || !is_team_name(team.slug)) {
        if (value["id"]) trace("auth", "a team without a proper id is left out");
        return {};
    }
    team.name = value["name"].text();
    // A name that printable would change is replaced by the slug, which has passed is_team_name,
    // so that callers can show it as it is.
    if (team.name.empty() || printable(team.name) != team.name) team.name = team.slug;
    // A team without limits keeps the default access, unchecked, which is what check_teams looks
    // for.
    if (!value["limited"].boolean().value_or(false)) return team;
    team.access = Team::Access::needs_sign_in;
    team.needs_sso = value["saml"]["enforced"].boolean().value_or(false);
    team.limited_by = "limited";
    // The order here decides, not the order in the answer: limitedBy with "scope" and "mfa" gives
    // "limited_scope" either way round.
    for (std::string_view reason : {"invalidated", "mfa", "scope"})  // the last one found is told
        for (json::Value by : value["limitedBy"].items())
            if (by.text() == reason) team.limited_by = "limited_" + std::string(reason);
    return team;
}

// Answers 0 when there is no usable cursor. A number that isn't read as an integer is still taken
// from 1 to below 9e15, where a double holds whole numbers exactly and the cast can't overflow; a
// fraction is cut off, 12.9 to 12.
int64_t next_cursor(json::Value page) {
    json::Value next = page["pagination"]["next"];
    if (auto whole = next.integer()) return *whole;
    const double number = next.number().value_or(0);
    return number >= 1 && number < 9e15 ? static_cast<int64_t>(number) : 0;
}

// What the gateway's answer to a request for its models says about the team. Nothing: ask again.
std::optional<Team> judged(Team team, const Result<std::vector<ModelInfo>>& models) {
    auto refuse = [&](Team::Refusal why, int status) {
        team.access = Team::Access::refused;
        team.refusal = why;
        team.http_status = status;
        return team;
    };
    if (models && models->empty()) return refuse(Team::Refusal::no_models, 200);
    if (models) {
        team.access = Team::Access::usable;
        return team;
    }
    // Stays 0 for an error other than HttpStatus, or when its text doesn't start with a number.
    // Such an error says nothing about the team, so it is treated like 429 and 5xx: no verdict. A
    // 404 is a refusal.
    int status = 0;
    if (const Error& error = models.error(); error == "HttpStatus")
        std::from_chars(error.text.data(), error.text.data() + error.text.size(), status);
    if (status == 401) return refuse(Team::Refusal::login_not_accepted, status);
    if (status == 403) return refuse(Team::Refusal::no_access, status);
    if (status == 0 || status == 429 || status >= 500) return {};
    return refuse(Team::Refusal::refused, status);
}

void trace_verdict(const Team& team) {
    if (team.access == Team::Access::refused || team.access == Team::Access::busy)
        trace("auth", "team outcome={} http_status={}", team_label(team), team.http_status);
    if (team.access == Team::Access::needs_sign_in)
        trace("auth", "team outcome={} reason={}", team.limited_by,
              team.needs_sso ? "needs_sso" : "needs_sign_in");
}

}  // namespace

std::string_view team_label(const Team& team) {
    if (team.access == Team::Access::needs_sign_in)
        return team.needs_sso ? "needs SSO sign-in" : "needs sign-in";
    // Busy has a label but doesn't rule the team out: selectable() still holds for it.
    if (team.access == Team::Access::busy) return "Sorvane busy";
    if (team.access != Team::Access::refused) return "";
    switch (team.refusal) {
        case Team::Refusal::login_not_accepted: return "no access (HTTP 401)";
        case Team::Refusal::no_models: return "no models";
        case Team::Refusal::refused: return "refused by Sorvane";
        case Team::Refusal::no_access: break;
    }
    return "no access";
}

std::string team_refusal(const Team& team) {
    const std::string start = printable(team.name) + " (" + printable(team.slug) + ") cannot use Sorvane: ";
    // For a team that isn't marked as refused, refusal and http_status may be mere defaults, so
    // neither is used.
    if (team.access != Team::Access::refused) return start + "Sorvane did not accept the team.";
    switch (team.refusal) {
        case Team::Refusal::no_access:
            return start + fmt::format(
                               "this login has no access to the team (HTTP {}). Choose another team, or ask "
                               "a team owner for access.",
                               team.http_status);
        case Team::Refusal::login_not_accepted:
            return start + fmt::format(
                               "Sorvane did not accept this login for the team (HTTP {}). Choose another "
                               "team, or ask a team owner for access.",
                               team.http_status);
        case Team::Refusal::no_models:
            return start + "Sorvane lists no models for the team. Choose another team.";
        case Team::Refusal::refused: break;
    }
    return start + fmt::format("Sorvane refused the team (HTTP {}). Choose another team.", team.http_status);
}

Result<std::vector<Team>> list_teams(const Secret& token, const std::string& issuer, const Cancel& cancel) {
    // Only a test origin is taken from the login. For every other issuer the token goes to the
    // fixed platform origin.
    const std::string address =
        (is_test_origin(issuer) ? issuer : std::string(config::kPlatformOrigin)) + "/v2/teams";
    std::vector<Team> teams;
    int64_t cursor = 0;
    int pages = 0;
    for (bool more = true; more;) {
        const std::string page = cursor ? address + "?until=" + std::to_string(cursor) : address;
        IssuerAnswer answer = TRY(get_page(page, token, cancel));
        ++pages;
        if (answer.http.status != 200) return fail("TeamRequestFailed");
        auto document = json::Document::parse(std::move(answer.http.body));
        // One bad page fails the whole list, so a caller never takes the teams of the pages before
        // it for all of them.
        if (!document || !(*document)["teams"].is(json::Kind::array)) return fail("InvalidTeamsResponse");
        for (json::Value value : (*document)["teams"].items())
            if (auto team = read_team(value)) teams.push_back(std::move(*team));
        const int64_t next = next_cursor(document->root());
        // Each cursor must be lower than the one before, or a server that repeats itself would be
        // asked the same again. With 500, 300, 300 the third page is the last one read.
        more = next > 0 && (cursor == 0 || next < cursor) && pages < kMostPages;  // they fall
        cursor = next;
    }
    trace("auth", "outcome=loaded teams={} pages={} limited={}", teams.size(), pages,
          std::ranges::count(teams, Team::Access::needs_sign_in, &Team::access));
    return teams;
}

Result<LoginTeams> load_teams(const Cancel& cancel) {
    // Comes before read_login because a renewal may change the saved login. The login is needed
    // for its issuer; the token is the credential's.
    auto credential = TRY(account_credential(Account::brantel, Renewal::when_due, nullptr, cancel));
    auto login = TRY(read_login(Account::brantel));
    if (!credential || !login) return fail("NoSession");
    auto teams = list_teams(credential->token, login->issuer, cancel);
    if (!teams) {
        trace("auth", "teams: {}", teams.error().name);
        // A caller can tell a cancelled request from a failed one; what else went wrong is only in
        // the trace.
        return teams.error() == "Cancelled" ? std::unexpected(std::move(teams).error())
                                            : fail("TeamRequestFailed");
    }
    LoginTeams result{.teams = std::move(*teams), .current = {}, .token = credential->token};
    // The slug is preferred, but the value is compared with both id and slug of each team. When
    // both are empty no team is current.
    const std::string& now = credential->team_slug.empty() ? credential->team_id : credential->team_slug;
    auto current = std::ranges::find_if(
        result.teams, [&](const Team& team) { return !now.empty() && (team.id == now || team.slug == now); });
    if (current != result.teams.end()) result.current = static_cast<size_t>(current - result.teams.begin());
    return result;
}

Result<void> check_team(Team& team, const Secret& token, const Cancel& cancel) {
    const ResolvedCredential credential{
        .source = CredentialSource::zelk_login, .token = token, .team_id = team.id, .team_slug = team.slug};
    // At most two requests, a second apart. The team is written to only after the check for
    // cancelling, so a cancelled call leaves it as it was.
    for (int tries = 0;; ++tries) {
        auto models = ask_gateway_models(credential, config::Settings(), cancel);
        if (cancel.requested()) return fail("Cancelled");
        if (auto verdict = judged(team, models)) {
            team = std::move(*verdict);
            break;
        }
        if (tries == 1) {
            // Reached only with an error in models, since judged has a verdict for any success.
            // Without an HTTP status, as after a network error, http_status isn't touched.
            team.access = Team::Access::busy;
            if (models.error() == "HttpStatus") team.http_status = std::atoi(models.error().text.c_str());
            break;
        }
        cancel.wait(Deadline::in_ms(1000));
    }
    trace_verdict(team);
    return {};
}

Result<void> check_teams(std::vector<Team>& teams, const Secret& token, const Cancel& cancel) {
    // Points into the caller's vector, which must not grow or shrink until the threads have ended.
    // Teams past the first 16 unchecked ones stay unchecked.
    std::vector<Team*> unchecked;
    for (Team& team : teams)
        if (team.access == Team::Access::unchecked && unchecked.size() < kMostChecked)
            unchecked.push_back(&team);
    // A cancel of its own, so that the workers can be stopped at the time limit without cancelling
    // the caller's work.
    const Cancel stop = cancel.child();
    const Deadline deadline = Deadline::in_ms(kCheckMs);
    std::vector<Thread> threads;
    std::atomic<size_t> next = 0, ended = 0;
    // Fewer threads than asked for only take longer.
    for (size_t i = 0; i < std::min(kAtOnce, unchecked.size()); ++i) {
        auto thread = Thread::start("teams", [&] {
            // next++ is atomic, so each index goes to one thread and no two threads write to the
            // same team.
            for (size_t at; !stop.requested() && (at = next++) < unchecked.size();)
                (void)check_team(*unchecked[at], token, stop);
            ++ended;
        });
        if (thread) threads.push_back(std::move(*thread));
    }
    // Counts against the threads that did start, so a failed start can't keep it waiting. A worker
    // doesn't signal its end, hence the look every 25 ms at the latest.
    while (ended < threads.size() && !cancel.requested() && !deadline.passed())
        cancel.wait(deadline.or_earlier(Deadline::in_ms(25)));
    if (ended < threads.size()) trace("auth", "outcome=time_limit limit_ms={}", kCheckMs);
    // The workers use next, ended, unchecked and stop by reference, so they have to be told to
    // stop and be gone before this returns.
    stop.request();
    threads.clear();
    // Running out of time is no error: teams whose check was cut short are still unchecked.
    return cancel.requested() ? fail("Cancelled") : Result<void>();
}

// Compares tokens to see whether the saved login is still the one that the team was listed with.
// If it isn't, the new login may still take the team, provided that its own list has the id.
Result<void> save_team(const Team& team, const Secret& token, const Cancel& cancel) {
    auto now = TRY(read_login(Account::brantel));
    if (!now) return fail("NoSession");
    if (!(now->access_token == token)) {  // renewed since, or somebody else's
        auto teams = TRY(list_teams(now->access_token, now->issuer, cancel));
        if (std::ranges::find(teams, team.id, &Team::id) == teams.end()) return fail("SessionChanged");
    }
    // Locked only now, so the lock isn't held during the request above. The login may have changed
    // in between, so it is read again and must have the token that was just looked at.
    auto store = TRY(LoginStore::lock(Account::brantel, LoginStore::Open::existing, cancel));
    auto login = store ? TRY(store->read()) : std::nullopt;
    if (!login || !(login->access_token == now->access_token)) return fail("SessionChanged");
    // Only the team is changed, in the login read under the lock; everything else is written back
    // as it was found.
    login->team_id = team.id;
    login->team_slug = team.slug;
    TRY(store->write(*login));
    note_login_choice();
    return {};
}

}  // namespace zelk::providers
