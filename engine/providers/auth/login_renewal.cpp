#include "engine/providers/auth/login_renewal.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <mutex>

#include "base/json/writer.h"
#include "base/net/loopback_url.h"
#include "base/net/oauth.h"
#include "base/text/base64.h"
#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/providers/auth/background_work.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/issuer_request.h"
#include "engine/providers/auth/kept_team.h"
#include "engine/providers/auth/login_store.h"
#include "engine/providers/errors.h"
#include "engine/providers/recent_events.h"

namespace zelk::providers {
namespace {

using Found = Result<std::optional<ResolvedCredential>>;

constexpr int64_t kRenewalGraceMs = 5000, kUntoldLifeMs = 3'599'000, kPauseMs = 30'000;

// Words with which an issuer ends a login. It says them with a status from 400 on; who is only overloaded
// (429) says nothing about the login.
struct Refusal {
    Account account;
    std::string_view word, error;
};
constexpr Refusal kRefusals[] = {
    {Account::brantel, "access_denied", "AccessDenied"},
    {Account::brantel, "expired_token", "ExpiredToken"},
    {Account::brantel, "invalid_client", "InvalidClient"},
    {Account::brantel, "invalid_grant", "InvalidGrant"},
    {Account::codex, "refresh_token_expired", "CredentialRefreshRejected"},
    {Account::codex, "refresh_token_reused", "CredentialRefreshRejected"},
    {Account::codex, "refresh_token_invalidated", "CredentialRefreshRejected"},
    {Account::codex, "invalid_grant", "CredentialRefreshRejected"},
    {Account::grok, "invalid_grant", "CredentialRefreshRejected"},
    {Account::google, "invalid_grant", "GoogleSignInRequired"},
    {Account::google, "unauthorized_client", "GoogleSignInRequired"},
};

const Refusal* refusal_in(Account account, const http::Response& answer) {
    if (answer.status < 400 || answer.status > 499 || answer.status == 429) return nullptr;
    const auto* found = std::ranges::find_if(kRefusals, [&](const Refusal& row) {
        return row.account == account && answer.body.contains('"' + std::string(row.word) + '"');
    });
    return found == std::end(kRefusals) ? nullptr : found;
}

bool is_due(Account account, const Login& login) {
    // Google's clock counts whole seconds.
    const int64_t now = account == Account::google ? wall_ms() / 1000 * 1000 : wall_ms();
    return *credential_of(account, login).expires_at_ms <= now;
}

// Renewed logins that the disk didn't take. The issuer may not know the old token any more: until they are
// saved after all, this process goes on with them.
class UnsavedLogins {
public:
    void add(Account account, const Login& login, const Secret& instead_of) {
        std::lock_guard lock(mutex_);
        all_[static_cast<size_t>(account)] = {login, instead_of};
        any_ = true;
    }
    // Nothing: the saved one is the newest. It has changed meanwhile where another process was luckier.
    std::optional<Login> newer_than(Account account, const Login& saved) {
        if (!any_) return {};
        std::lock_guard lock(mutex_);
        auto& one = all_[static_cast<size_t>(account)];
        if (one && !(one->instead_of == saved.access_token)) one.reset();
        return one ? std::optional(one->login) : std::nullopt;
    }

private:
    struct One {
        Login login;
        Secret instead_of;
    };
    std::mutex mutex_;
    std::atomic<bool> any_ = false;
    std::array<std::optional<One>, kAccounts.size()> all_;
};
UnsavedLogins& unsaved_logins() {
    static UnsavedLogins& logins = *new UnsavedLogins;
    return logins;
}

// Somebody waits for a renewal. Before its request is out he can call it off.
struct Renewing {
    std::mutex mutex;
    std::condition_variable ended;
    std::optional<Found> result;
    bool asked = false;
    Cancel called_off;

    bool may_ask() {
        std::lock_guard lock(mutex);
        asked = !called_off.requested();
        return asked;
    }
};

bool is_wanted(Account account, Renewal renewal, const Login& login, const Secret& refused) {
    if (renewal == Renewal::always || is_due(account, login)) return true;
    return renewal == Renewal::if_still_saved && login.access_token == refused;
}

std::string codex_request(const Issuer& issuer, const Login& login) {
    std::string body;
    body.reserve(1024 + 2 * login.refresh_token.reveal().size());
    json::Writer(body)
        .begin_object()
        .member("client_id", issuer.client_id)
        .member("grant_type", "refresh_token")
        .member("refresh_token", login.refresh_token.reveal())
        .end_object();
    return body;
}

// The token request, in its issuer's way.
Result<IssuerAnswer> ask_for_tokens(Account account, const Issuer& issuer, const Login& login,
                                    LoginStore& store, const Cancel& cancel) {
    store.stamp();
    const std::string_view refresh = login.refresh_token.reveal();
    switch (account) {
        case Account::brantel: {
            const oauth::Metadata metadata = TRY(discover(login.issuer, cancel));
            store.stamp();
            const oauth::Field fields[] = {
                {"client_id", login.client_id}, {"grant_type", "refresh_token"}, {"refresh_token", refresh}};
            return post_form(metadata.token, fields, cancel);
        }
        case Account::codex: {
            const Secret body = Secret::take(codex_request(issuer, login));
            const Url url = TRY(Url::parse(issuer.token));
            http::Request request = oauth::form_request(url, body);
            request.headers.front().value = "application/json";
            return ask_issuer(request, cancel);
        }
        case Account::grok: {
            std::vector<oauth::Field> fields{
                {"grant_type", "refresh_token"}, {"client_id", issuer.client_id}, {"refresh_token", refresh}};
            auto team = account_in_token(account, login.access_token);
            if (team && *team) {
                fields.push_back({"principal_type", "Team"});
                fields.push_back({"principal_id", **team});
            }
            return post_form(issuer.token, fields, cancel);
        }
        case Account::google: break;
    }
    auto scalar = from_base64url(login.dpop_key.reveal());
    auto key = scalar ? P256Key::from_scalar(Secret::take(std::move(*scalar))) : fail("InvalidKey");
    if (!key) return fail("InvalidGoogleSession");
    const oauth::Field fields[] = {{"grant_type", "refresh_token"},
                                   {"refresh_token", refresh},
                                   {"client_id", login.client_id},
                                   {"client_secret", issuer.client_secret.reveal()}};
    return ask_with_proof(
        *key, issuer.token, oauth::form(fields), login.dpop_nonce, [&] { store.stamp(); }, cancel);
}

int64_t expiry_of(const oauth::Tokens& tokens) {
    if (tokens.expires_in_s) return wall_ms() + *tokens.expires_in_s * 1000;
    auto claims = oauth::token_claims(tokens.access.reveal());
    const int64_t told_s = claims ? (*claims)["exp"].integer().value_or(0) : 0;
    return told_s > 0 && told_s <= INT64_MAX / 1000 ? told_s * 1000 : wall_ms() + kUntoldLifeMs;
}

// The login with what the answer brings anew; the rest of it stays.
Result<Login> renewed_login(Account account, const Login& login, const IssuerAnswer& answer) {
    const IssuerErrors& errors = errors_of(account);
    if (answer.http.status != 200) return fail(errors.request_failed);
    auto document = oauth::read_answer(answer.http);
    auto tokens = document ? oauth::read_tokens(*document) : std::unexpected(std::move(document).error());
    if (!tokens) return fail(errors.invalid_answer);
    Login next = login;
    next.expires_at_ms = expiry_of(*tokens);
    next.access_token = std::move(tokens->access);
    if (!tokens->refresh.empty()) next.refresh_token = std::move(tokens->refresh);
    if (!tokens->scope.empty()) next.scope = std::move(tokens->scope);
    if (!tokens->type.empty()) next.token_type = std::move(tokens->type);
    if (account == Account::google) {
        next.dpop_nonce = answer.nonce;
        if (auto life_s = (*document)["refresh_token_expires_in"].integer(); life_s && *life_s > 0)
            next.refresh_expires_at_s = wall_ms() / 1000 + std::min(*life_s, INT64_MAX / 2);
    }
    return next;
}

// The login has ended, as its issuer says.
std::unexpected<Error> drop_login(Account account, const Login& login, const LoginStore& store,
                                  std::string_view why) {
    trace("auth", "the login of {} has ended: {}", config::credential_source_word(source_of(account)), why);
    if (account == Account::brantel) write_kept_team(store.folder(), {login.team_id, login.team_slug});
    auto removed = store.remove();
    if (!removed || removed->unsynced)
        return fail(account == Account::brantel ? "OAuthSessionCleanupUncertain"
                                                : "CredentialRefreshPersistenceUncertain");
    return fail(why);
}

// An issuer that can't be reached isn't asked again before each request.
class Pauses {
public:
    void failed(Account account, bool unreachable) {
        unreachable_[static_cast<size_t>(account)] = unreachable;
        at(account) = monotonic_ms();
    }
    void over(Account account) { at(account) = 0; }
    bool unreachable(Account account) const { return unreachable_[static_cast<size_t>(account)]; }
    bool on(Account account) {
        const int64_t since = at(account);
        return since != 0 && monotonic_ms() - since < kPauseMs;
    }

private:
    std::atomic<int64_t>& at(Account account) { return since_[static_cast<size_t>(account)]; }
    std::array<std::atomic<int64_t>, kAccounts.size()> since_{};
    std::array<std::atomic<bool>, kAccounts.size()> unreachable_{};
};
constinit Pauses pauses;

Found renew(Account account, Renewal renewal, const Secret& refused, Renewing& asked, const Cancel& cancel) {
    auto store = TRY(LoginStore::lock(account, LoginStore::Open::existing, asked.called_off));
    if (!store) return std::nullopt;
    auto saved = TRY(store->read());
    if (!saved) return std::nullopt;
    if (auto newer = unsaved_logins().newer_than(account, *saved); newer && store->write(*newer))
        saved = newer;
    Login login = unsaved_logins().newer_than(account, *saved).value_or(*saved);
    if (!is_wanted(account, renewal, login, refused)) return credential_of(account, login);
    if (account == Account::google && login.refresh_expires_at_s <= wall_ms() / 1000)
        return fail("GoogleSignInRequired");

    const Issuer issuer = TRY(issuer_of(account));
    // A full disk had better show while the old tokens count.
    TRY(store->check_writable());
    if (!store->write(*saved)) return fail("CredentialStorageUnavailable");
    if (!asked.may_ask()) return fail("Cancelled");

    const int64_t started = monotonic_ms();
    auto answer = ask_for_tokens(account, issuer, login, *store, cancel);
    if (!answer) return std::unexpected(std::move(answer).error());
    if (const Refusal* refusal = refusal_in(account, answer->http))
        return drop_login(account, login, *store, refusal->error);
    Login next = TRY(renewed_login(account, login, *answer));
    const bool names_account = account == Account::codex || account == Account::grok;
    if (names_account) {
        auto id = account_in_token(account, next.access_token);
        if (id && *id && **id != login.account_id)
            return drop_login(account, login, *store, errors_of(account).account_changed);
    }
    if (auto written = store->write(next); !written) unsaved_logins().add(account, next, saved->access_token);
    const std::string_view source = config::credential_source_word(source_of(account));
    trace("auth", "outcome=rotated source={} ms={}", source, monotonic_ms() - started);
    note_event(Affair::sign_in, "refresh", false, source);
    if (account == Account::grok) {  // a lookup that fails says nothing about the login
        store->stamp();
        auto id = account_of_token(account, issuer, next.access_token, cancel);
        if (id && *id != login.account_id)
            return drop_login(account, next, *store, errors_of(account).account_changed);
        if (!id) trace("auth", "account not looked up: {}", id.error().name);
    }
    ResolvedCredential credential = credential_of(account, next);
    // One that lives for less than the margin is good for its last moments.
    if (*credential.expires_at_ms <= wall_ms()) credential.expires_at_ms = next.expires_at_ms;
    return credential;
}

Found renew_beside(Account account, Renewal renewal, const Secret& refused, const Cancel& cancel) {
    auto asked = std::make_shared<Renewing>();
    run_beside("renewal", kRenewalGraceMs, [=](const Cancel& stop) {
        const Cancel::Callback ends(stop, [&] { asked->called_off.request(); });
        Found result = renew(account, renewal, refused, *asked, stop);
        const std::string_view source = config::credential_source_word(source_of(account));
        if (!result) {
            trace("auth", "outcome=failed source={} err={}", source, result.error().name);
            note_event(Affair::sign_in, result.error() == "LockBusy" ? "lock_wait" : "refresh", true,
                       fmt::format("{} {}", source, result.error().name));
        }
        std::lock_guard lock(asked->mutex);
        asked->result = std::move(result);
        asked->ended.notify_all();
    });
    std::unique_lock lock(asked->mutex);
    auto waited = wait_until(lock, asked->ended, {}, cancel, [&] { return asked->result.has_value(); });
    if (waited) return *std::move(asked->result);
    const bool out = asked->asked;
    lock.unlock();
    if (!out) asked->called_off.request();
    return std::unexpected(std::move(waited).error());
}

}  // namespace

Found account_credential(Account account, Renewal renewal, const Secret* refused, const Cancel& cancel) {
    if (cancel.requested()) return fail("Cancelled");
    const Secret token = refused ? *refused : Secret();
    if (renewal == Renewal::always && refused) renewal = Renewal::if_still_saved;
    auto login = TRY(read_login(account));
    if (!login) return std::nullopt;
    auto newer = unsaved_logins().newer_than(account, *login);
    if (renewal == Renewal::never || (!newer && !is_wanted(account, renewal, *login, token)))
        return credential_of(account, newer ? *newer : *login);

    const bool paused = renewal == Renewal::when_due && pauses.on(account);
    Found found =
        paused ? fail("CredentialTemporarilyUnavailable") : renew_beside(account, renewal, token, cancel);
    if (found) {
        pauses.over(account);
        return found;
    }
    const CredentialTrouble trouble = credential_trouble(found.error().name);
    if (found.error() == "Cancelled" || trouble == CredentialTrouble::sign_in_again ||
        trouble == CredentialTrouble::account_changed)
        return found;
    if (trouble == CredentialTrouble::temporary && !paused)
        pauses.failed(account, transport_failure(found.error().name) == ModelFailure::Transport::unreachable);
    // It wasn't renewed in its last minute, as the issuer is away or the disk full, and is good for what is
    // left.
    const Login& now = newer ? *newer : *login;
    if (renewal != Renewal::when_due || now.expires_at_ms <= wall_ms()) return found;
    ResolvedCredential credential = credential_of(account, now);
    credential.expires_at_ms = now.expires_at_ms;
    return credential;
}

bool is_issuer_out_of_reach(Account account) { return pauses.unreachable(account); }

}  // namespace zelk::providers
