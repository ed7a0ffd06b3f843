/*
 * Runs a sign-in on a thread of its own and lets the caller follow it. SignIn::start makes the
 * shared Work and starts run, which goes through the browser or, for Brantel, through a device
 * code and the choice of a team, and saves the login. The thread publishes each State with show,
 * which also wakes the descriptor that fd returns; the caller reads it with state, answers with
 * paste or choose_team, and fetches the result with take. Work's mutex guards what both sides
 * touch. Tokens that don't end up saved are given up.
 */
#include "engine/providers/auth/sign_in.h"

#include <fmt/format.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "base/files/fd.h"
#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/providers/auth/background_work.h"
#include "engine/providers/auth/browser_sign_in.h"
#include "engine/providers/auth/device_sign_in.h"
#include "engine/providers/auth/kept_team.h"
#include "engine/providers/auth/old_logins.h"
#include "engine/providers/auth/session_login.h"
#include "engine/providers/auth/sign_out.h"
#include "engine/providers/recent_events.h"

namespace zelk::providers {
namespace {

constexpr int64_t kSignInGraceMs = 5000;

// The new login in place of the old one, whose tokens nobody needs any more.
Result<void> save(Account account, const Login& login, const Cancel& given_up) {
    auto store = LoginStore::lock(account, LoginStore::Open::create, given_up);
    // The wait for the lock may have been long, so a sign-in abandoned meanwhile must not replace
    // the saved login.
    if (given_up.requested()) return fail("Cancelled");
    // Read before the write, which replaces the old tokens that are to be given up afterwards.
    auto before = store ? (*store)->read() : std::unexpected(store.error());
    auto saved = store ? (*store)->write(login) : std::unexpected(store.error());
    if (!saved) {
        trace("auth", "the login isn't saved: {}", saved.error().name);
        return fail("CredentialPersistenceFailed");
    }
    // If both have the same refresh token, giving up the old login would end the one just saved.
    // An old login that couldn't be read is left alone.
    if (before && *before && !((*before)->refresh_token == login.refresh_token))
        give_up_login(account, **before);
    // One that is tried after this would end the new login, too.
    if (account == Account::google) drop_sign_outs(SignOutKind::google);
    return {};
}

std::optional<size_t> find_team(const std::vector<Team>& teams, std::string_view id, std::string_view slug) {
    // All teams are compared by id before any is by slug, so an id match wins even if another team
    // earlier in the list has the slug. Empty names are skipped, or they would match a team that
    // lacks one.
    for (auto [name, member] : {std::pair(id, &Team::id), std::pair(slug, &Team::slug)}) {
        auto found = std::ranges::find(teams, name, member);
        if (!name.empty() && found != teams.end()) return static_cast<size_t>(found - teams.begin());
    }
    return {};
}

// The team is not asked for again: the login that this one replaces had one, or an earlier one.
std::optional<size_t> usual_team(const std::vector<Team>& teams) {
    auto now = read_login(Account::brantel);
    // Once the saved login names a team, that decides: if it isn't in the list, the kept team
    // isn't tried instead.
    if (now && *now && !((*now)->team_id.empty() && (*now)->team_slug.empty()))
        return find_team(teams, (*now)->team_id, (*now)->team_slug);
    const KeptTeam kept = read_kept_team();
    return find_team(teams, kept.id, kept.slug);
}

}  // namespace

// Shared by the SignIn and its thread, so it lasts until both have let go of it.
struct SignIn::Work {
    const Account account;
    const SignInWishes wishes;
    const Issuer issuer;
    std::unique_ptr<BrowserSignIn> browser;
    // Requested when the SignIn is destroyed or the thread is told to stop.
    Cancel given_up;
    // Must not block: state() reads it even when nothing has changed.
    const Fd changed{::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};

    // Guards state, result and chosen, and goes with `choice`.
    mutable std::mutex mutex;
    std::condition_variable choice;
    State state;
    std::optional<SignedIn> result;
    // The outer optional tells whether there is an answer, the inner one whether it names a team;
    // an answer of no team still ends the wait.
    std::optional<std::optional<size_t>> chosen;
    std::string_view at = "sign_in_start";  // the thread's own: what it is about, should it fail now

    void go_on_to(std::string_view stage) {
        // Notes the stage that is done and remembers the new one. After go_on_to("prompt") the
        // start is noted as done, and a failure from then on is noted by run under "prompt".
        note_event(Affair::sign_in, std::exchange(at, stage), false, account_word());
    }
    std::string_view account_word() const { return config::credential_source_word(source_of(account)); }

    // The state is stored before the descriptor is signalled, so whoever wakes up finds the new
    // one.
    void show(State next) {
        {
            std::lock_guard lock(mutex);
            state = std::move(next);
        }
        (void)::eventfd_write(changed.get(), 1);
    }

    void run(const Cancel& stop) {
        auto ended = account == Account::brantel ? sign_in_to_brantel(stop) : sign_in_by_browser(stop);
        const std::string_view source = account_word();
        note_event(Affair::sign_in, at, !ended,
                   fmt::format("{} {}", source, ended ? "signed in" : ended.error().name));
        if (ended) {
            trace("auth", "outcome=signed_in source={} saved={}", source, ended->saved);
            // The result has to be there before the stage says signed_in, since take needs both.
            std::lock_guard lock(mutex);
            result = std::move(*ended);
        } else {
            trace("auth", "outcome=failed source={} err={}", source, ended.error().name);
        }
        show({.stage = ended ? Stage::signed_in : Stage::failed,
              .address = {},
              .code = {},
              .teams = {},
              .team = {},
              .error = ended ? Error() : ended.error()});
    }

    // Saves it, unless the person has left: then its tokens are of no use to anybody.
    Result<SignedIn> keep(const Login& login) {
        // Checked before saving as well as in save. If saving fails for whatever reason, the new
        // tokens are given up too.
        auto saved = given_up.requested() ? fail("Cancelled") : save(account, login, given_up);
        if (!saved) {
            give_up_login(account, login);
            return std::unexpected(std::move(saved).error());
        }
        // Sessions then accept the new login, even of another account, as SessionLogin::take
        // compares this count.
        note_login_choice();
        return SignedIn{
            .credential = credential_of(account, login), .saved = true, .label = login.email, .teams = {}};
    }

    Result<SignedIn> sign_in_by_browser(const Cancel& stop) {
        // Old sign-outs are tried now, before a new login exists that they could end; save drops
        // those that are left.
        if (account == Account::google) (void)sweep_sign_outs(account, {}, given_up);
        go_on_to("prompt");
        BrowserSignIn::Granted granted = TRY(browser->wait(given_up, stop));
        go_on_to("issuer");
        SignedIn signed_in = TRY(keep(granted.login));
        // The browser hears of success only now that the login is saved; a failure in keep returns
        // before this.
        if (granted.browser) granted.browser->answer(true);
        return signed_in;
    }

    Result<SignedIn> sign_in_to_brantel(const Cancel& stop) {
        Login login = TRY(sign_in_by_device(
            issuer, wishes.team_id,
            [&](std::string address, std::string code) {
                go_on_to("prompt");
                show({.stage = Stage::waiting,
                      .address = std::move(address),
                      .code = std::move(code),
                      .teams = {},
                      .team = {},
                      .error = {}});
            },
            given_up, stop));
        go_on_to("team_list");
        auto teams = list_teams(login.access_token, login.issuer, given_up);
        // When the list fails, the stage stays at team_list and the failure is noted there.
        if (teams) go_on_to("team_check");
        auto team = teams ? choose(*teams, login) : std::unexpected(std::move(teams).error());
        if (!team) {
            // Nothing is saved yet, so the new tokens must be given up on this path. Errors other
            // than Cancelled are told as TeamRequestFailed.
            give_up_login(account, login);
            return team.error() == "Cancelled" ? std::unexpected(std::move(team).error())
                                               : fail("TeamRequestFailed");
        }
        // This counts as signed in with saved = false and an empty credential; the caller gets the
        // teams with what the checks found.
        if (!wishes.team_id.empty() && !*team) {  // the old login and its team stay
            give_up_login(account, login);
            return SignedIn{.credential = {}, .saved = false, .label = {}, .teams = std::move(*teams)};
        }
        if (*team) {
            login.team_id = (*teams)[**team].id;
            login.team_slug = (*teams)[**team].slug;
        }
        SignedIn signed_in = TRY(keep(login));
        signed_in.teams = std::move(*teams);
        return signed_in;
    }

    // Three ways: the team that the caller wished for, the usual one without asking, or the
    // person's answer with the usual one offered. An empty result is no error.
    Result<std::optional<size_t>> choose(std::vector<Team>& teams, const Login& login) {
        if (!wishes.team_id.empty()) return wanted_team(teams, login);
        auto usual = usual_team(teams);
        if (!wishes.ask_team) return usual;
        show({.stage = Stage::team, .address = {}, .code = {}, .teams = teams, .team = usual, .error = {}});
        std::unique_lock lock(mutex);
        // Waits without a deadline, until choose_team answers or the sign-in is given up.
        TRY(wait_until(lock, choice, {}, given_up, [&] { return chosen.has_value(); }));
        // The index comes from the caller, so it is checked: with three teams, 3 means no team.
        return *chosen && **chosen < teams.size() ? *chosen : std::nullopt;
    }

    // The team that wanted this sign-in, if it takes the new login.
    Result<std::optional<size_t>> wanted_team(std::vector<Team>& teams, const Login& login) {
        auto wanted = find_team(teams, wishes.team_id, {});
        if (!wanted) {
            trace("auth", "outcome=signed_in plan=keep_old_team_missing");
            return std::nullopt;
        }
        Team& team = teams[*wanted];
        // Asks about the wanted team first and about the others only if it can be selected. `team`
        // refers into the list, so the trace and the return value see what the checks wrote there.
        if (team.access == Team::Access::unchecked) TRY(check_team(team, login.access_token, given_up));
        if (team.selectable()) TRY(check_teams(teams, login.access_token, given_up));
        trace("auth", "outcome=signed_in plan={}",
              team.access == Team::Access::refused         ? "keep_old_refused"
              : team.access == Team::Access::needs_sign_in ? "keep_old_still_limited"
              : team.access == Team::Access::usable        ? "select"
                                                           : "select_with_warning");
        return team.selectable() ? wanted : std::nullopt;
    }
};

Result<SignIn> SignIn::start(Account account, SignInWishes wishes) {
    const Issuer issuer = TRY(issuer_of(account));
    // Checked before the person is bothered, so that nobody signs in for a login that couldn't be
    // kept.
    TRY(check_login_can_be_saved(account));
    std::unique_ptr<BrowserSignIn> browser;
    if (account != Account::brantel)
        browser = TRY(BrowserSignIn::open(account, issuer, wishes.ask_consent_again));
    State state;
    // A browser sign-in has its address at once and starts out waiting; Brantel's gets address and
    // code later, from the thread.
    state.stage = browser ? Stage::waiting : Stage::preparing;
    if (browser) state.address = browser->address();
    std::shared_ptr<Work> work(new Work{.account = account,
                                        .wishes = std::move(wishes),
                                        .issuer = issuer,
                                        .browser = std::move(browser),
                                        .given_up = {},
                                        .mutex = {},
                                        .choice = {},
                                        .state = std::move(state),
                                        .result = {},
                                        .chosen = {}});
    if (!work->changed) return fail_errno(errno);
    // The lambda holds its own reference to the work, which therefore outlives a SignIn that is
    // destroyed early.
    run_beside("sign-in", kSignInGraceMs, [work](const Cancel& stop) {
        // Passes a stop on to given_up, because saving, the team requests and the wait for a
        // choice watch just that.
        const Cancel::Callback ends(stop, [&] { work->given_up.request(); });
        work->run(stop);
    });
    return SignIn(std::move(work));
}

SignIn::SignIn(SignIn&&) noexcept = default;
SignIn& SignIn::operator=(SignIn&& other) noexcept {
    // The old work goes to `other`, whose destructor gives it up.
    std::swap(work_, other.work_);
    return *this;
}
SignIn::~SignIn() {
    // Null after a move; otherwise the thread is asked to end and not waited for.
    if (work_) work_->given_up.request();
}

SignIn::State SignIn::state() const {
    // The descriptor is emptied before the state is read. The other way round, a change in between
    // would lose its signal and go unnoticed.
    eventfd_t count;
    (void)::eventfd_read(work_->changed.get(), &count);
    std::lock_guard lock(work_->mutex);
    return work_->state;
}

int SignIn::fd() const { return work_->changed.get(); }

Result<void> SignIn::paste(std::string_view text) {
    // Brantel's sign-in has no browser part and so takes no text.
    return work_->browser ? work_->browser->paste(text) : fail("NothingToPaste");
}

void SignIn::choose_team(std::optional<size_t> team) {
    std::lock_guard lock(work_->mutex);
    work_->chosen = team;
    work_->choice.notify_all();
}

Result<SignedIn> SignIn::take() {
    std::lock_guard lock(work_->mutex);
    if (work_->state.stage == Stage::failed) return std::unexpected(work_->state.error);
    if (work_->state.stage != Stage::signed_in || !work_->result) return fail("SignInUnfinished");
    SignedIn result = *std::move(work_->result);
    // The result is handed out once: the stage stays signed_in, but a second call finds nothing
    // and fails with SignInUnfinished.
    work_->result.reset();
    return result;
}

}  // namespace zelk::providers
