/*
 * Signs a person in with an authorization code that comes back to a local port or is pasted by
 * hand. Opening binds the port first, then makes the secrets and the address that carries them to
 * the issuer's page. Waiting blocks until the browser calls, a paste arrives, the person gives up
 * or time runs out, and then trades the code for tokens. A paste may come from another thread, so
 * it is handed over under a mutex and wakes the waiting one. The state, the verifier and Google's
 * nonce tie the address, the call and the token answer to one and the same sign-in.
 */
#include "engine/providers/auth/browser_sign_in.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "base/net/oauth.h"
#include "base/net/url.h"
#include "base/sync/date.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/providers/auth/issuer_request.h"
#include "engine/providers/auth/old_logins.h"

namespace zelk::providers {
namespace {

struct Flow {
    Account account;
    std::string_view host, path;  // where the browser comes back to
    // Tried in order; a zero in front means that any free port will do.
    std::array<uint16_t, 2> ports;
    int64_t lasts_ms;
};
constexpr Flow kFlows[] = {
    {Account::codex, "localhost", "/auth/callback", {1455, 1457}, 300'000},
    {Account::grok, "127.0.0.1", "/callback", {}, 300'000},
    {Account::google, "127.0.0.1", "/oauth2callback", {}, 600'000},
};

// Seven days, taken when Google's answer doesn't say how long the refresh token lasts.
constexpr int64_t kGoogleRefreshLifeS = 604'800;

Result<http::Listener> listen(const Flow& flow, bool test) {
    if (test || flow.ports.front() == 0) return http::Listener::open();
    for (uint16_t port : flow.ports) {
        auto listener = http::Listener::open(port);
        // Only a port in use leads on to the next one: with 1455 taken 1457 is tried, while any
        // other error is returned at once.
        if (listener || listener.error() != "AddressInUse") return listener;
    }
    return fail("ChatGptOAuthCallbackPortUnavailable");
}

// What the browser or the person brings: a code, or why there is none.
struct Brought {
    // Once read_result has made it, at least one of the two is filled; if both are, exchange goes
    // by the error.
    std::string code, error;
};
// Nothing: it isn't the result of this sign-in, and says nothing about it.
std::optional<Brought> read_result(std::string_view target, std::string_view path, const Secret& state) {
    // Leaves the bare query in target: "/callback?code=a&state=b" becomes "code=a&state=b".
    if (target.contains('#') || !take_start(target, path) || !take_start(target, "?")) return {};
    auto given = oauth::query_value(target, "state");
    // The state is compared before code and error are looked at, so a call with a foreign state
    // can't end the sign-in, not even with an error.
    if (!given || !(Secret::take(std::move(*given)) == state)) return {};
    Brought brought{.code = oauth::query_value(target, "code").value_or(""),
                    .error = oauth::query_value(target, "error").value_or("")};
    if (brought.code.empty() && brought.error.empty()) return {};
    return brought;
}

// The person behind Google's ID token. Its own clock says what time it is: ours may be a day off.
Result<void> read_google_person(const Secret& token, const Issuer& issuer, const Secret& nonce, int64_t now_s,
                                Login& login) {
    auto claims = oauth::token_claims(token.reveal());
    if (!claims) return fail("InvalidGoogleIdToken");
    std::string_view from = (*claims)["iss"].text();
    // The issuer may be named with or without its scheme. This needs an issuer that contains
    // "://", or the cut would fall in the wrong place.
    std::string_view host = std::string_view(issuer.issuer).substr(issuer.issuer.find("://") + 3);
    if (from.empty() || (from != issuer.issuer && from != host)) return fail("GoogleIdTokenInvalidIssuer");
    if ((*claims)["aud"].text() != issuer.client_id) return fail("GoogleIdTokenInvalidAudience");
    json::Value until = (*claims)["exp"];
    if (until && !until.integer()) return fail("InvalidGoogleIdToken");
    // A token without an expiry counts as expired. Sixty seconds are allowed for clocks that
    // differ: an expiry of 1000 still passes at 1059 and fails at 1060.
    if (!until || now_s - 60 >= *until.integer()) return fail("GoogleIdTokenExpired");
    // The nonce went out in the address, so a token made for another sign-in fails here.
    if (!(Secret((*claims)["nonce"].text()) == nonce)) return fail("GoogleIdTokenInvalidNonce");
    login.account_id = (*claims)["sub"].text();
    login.email = (*claims)["email"].text();
    if (login.account_id.empty() || login.email.empty()) return fail("InvalidGoogleIdToken");
    return {};
}

}  // namespace

// What one sign-in keeps from open to the end of wait. The mutex guards only what was pasted; the
// address, the redirect and the secrets are complete before anybody else gets the object, and are
// only read from then on.
struct BrowserSignIn::State {
    // Refers to a row of kFlows, which lasts as long as the process.
    const Flow& flow;
    const Issuer issuer;
    http::Listener listener;
    // The redirect goes out twice, in the address and with the code, and OAuth wants both to be
    // identical.
    std::string redirect, address;
    Secret verifier, state, nonce;

    std::mutex mutex;
    std::optional<Brought> pasted;
    Cancel woken;  // by what was pasted, or by who gives up

    void write_address(bool ask_consent_again);
    Result<Granted> exchange(const Brought& brought, const Cancel& stop) const;
    Result<Login> subscription(const std::string& code, const Cancel& stop) const;
    Result<Login> google(const std::string& code, const Cancel& stop) const;
    Result<oauth::Tokens> read(const IssuerAnswer& answer, Login& login) const;
};

void BrowserSignIn::State::write_address(bool ask_consent_again) {
    // Only the hash of the verifier goes through the browser; the verifier itself is first sent
    // with the code, and proves that both requests come from here.
    const std::string challenge = oauth::pkce_challenge(verifier.reveal());
    std::vector<oauth::Field> fields;
    if (flow.account == Account::google) {
        fields = {{"client_id", issuer.client_id}, {"redirect_uri", redirect},
                  {"response_type", "code"},       {"scope", issuer.scope},
                  {"code_challenge", challenge},   {"code_challenge_method", "S256"},
                  {"state", state.reveal()},       {"nonce", nonce.reveal()}};
        // Google may leave out the refresh token for somebody who has consented before, and read
        // refuses an answer without one.
        if (ask_consent_again) fields.push_back({"prompt", "consent"});
    } else {
        // No nonce here: only Google's ID token is checked for one.
        fields = {{"response_type", "code"},     {"client_id", issuer.client_id},
                  {"redirect_uri", redirect},    {"scope", issuer.scope},
                  {"code_challenge", challenge}, {"code_challenge_method", "S256"}};
        if (flow.account == Account::codex) {
            fields.push_back({"id_token_add_organizations", "true"});
            fields.push_back({"codex_cli_simplified_flow", "true"});
        }
        fields.push_back({"state", state.reveal()});
        fields.push_back({flow.account == Account::codex ? "originator" : "referrer", "zelk"});
    }
    // An authorize address that has a query already gets ours appended to it.
    address = issuer.authorize + (issuer.authorize.contains('?') ? '&' : '?');
    address += oauth::form(fields).reveal();
}

// The login as far as each issuer tells it alike.
Result<oauth::Tokens> BrowserSignIn::State::read(const IssuerAnswer& answer, Login& login) const {
    const IssuerErrors& errors = errors_of(flow.account);
    if (answer.http.status != 200) {
        trace("auth", "{}: HTTP {}", issuer.token, answer.http.status);
        return fail(errors.request_failed);
    }
    auto document = oauth::read_answer(answer.http);
    // A document that can't be read passes its error on to tokens, so both failures end as the
    // issuer's invalid_answer. An answer without a lifetime does too, since the expiry below is
    // reckoned from it.
    auto tokens = document ? oauth::read_tokens(*document) : std::unexpected(std::move(document).error());
    if (!tokens || !tokens->expires_in_s) return fail(errors.invalid_answer);
    if (tokens->refresh.empty()) return fail(errors.no_refresh_token);
    login.access_token = tokens->access;
    login.refresh_token = tokens->refresh;
    // Seconds become a point in time: 3600 received at 1,000,000 ms gives 4,600,000 ms.
    login.expires_at_ms = wall_ms() + *tokens->expires_in_s * 1000;
    // The clamp turns zero or less into one second and keeps a huge lifetime from overflowing the
    // sum.
    if (flow.account == Account::google)
        login.refresh_expires_at_s =
            wall_ms() / 1000 + std::clamp<int64_t>((*document)["refresh_token_expires_in"].integer().value_or(
                                                       kGoogleRefreshLifeS),
                                                   1, INT64_MAX / 2);
    return tokens;
}

Result<Login> BrowserSignIn::State::subscription(const std::string& code, const Cancel& stop) const {
    const oauth::Field fields[] = {{"grant_type", "authorization_code"},
                                   {"client_id", issuer.client_id},
                                   {"code", code},
                                   {"code_verifier", verifier.reveal()},
                                   {"redirect_uri", redirect}};
    const IssuerAnswer answer = TRY(post_form(issuer.token, fields, stop));
    Login login;
    TRY(read(answer, login));
    auto id = account_of_token(flow.account, issuer, login.access_token, stop);
    if (!id) {
        // The tokens have been granted by now, and nobody gets to hold them once the error is
        // returned.
        give_up_login(flow.account, login);
        return std::unexpected(std::move(id).error());
    }
    login.account_id = std::move(*id);
    return login;
}

Result<Login> BrowserSignIn::State::google(const std::string& code, const Cancel& stop) const {
    // Each sign-in gets a key of its own. DPoP binds tokens to the key that signs the proof, so
    // its scalar is saved in the login along with them.
    const P256Key key = TRY(P256Key::generate());
    const oauth::Field fields[] = {
        {"grant_type", "authorization_code"}, {"code", code},
        {"code_verifier", verifier.reveal()}, {"redirect_uri", redirect},
        {"client_id", issuer.client_id},      {"client_secret", issuer.client_secret.reveal()}};
    // Kept as a Secret because it contains the client secret, the code and the verifier.
    const Secret form = oauth::form(fields);
    const IssuerAnswer answer = TRY(ask_with_proof(key, issuer.token, form, {}, [] {}, stop));
    Login login;
    const oauth::Tokens tokens = TRY(read(answer, login));
    login.client_id = issuer.client_id;
    login.dpop_nonce = answer.nonce;
    login.dpop_key = Secret::take(base64url(key.scalar().reveal()));
    for (std::string_view scope : split(tokens.scope, ' '))
        if (!scope.empty()) login.scopes.emplace_back(scope);
    // The last scope of the list is the one that matters: "a b c" gives "c", and a single scope
    // gives itself, as npos + 1 is 0.
    const std::string_view wanted = std::string_view(issuer.scope).substr(issuer.scope.rfind(' ') + 1);
    if (std::ranges::find(login.scopes, wanted) == login.scopes.end()) return fail("GoogleScopeMissing");
    // Cut only after the search, or a login whose wanted scope comes 33rd would be refused.
    login.scopes.resize(std::min<size_t>(login.scopes.size(), 32));
    // Without a readable Date header our own clock has to do.
    const int64_t now_ms = from_http_date(trim(answer.http.header("Date"))).value_or(wall_ms());
    TRY(read_google_person(tokens.id, issuer, nonce, now_ms / 1000, login));
    return login;
}

Result<BrowserSignIn::Granted> BrowserSignIn::State::exchange(const Brought& brought,
                                                              const Cancel& stop) const {
    if (!brought.error.empty()) {
        const bool denied = flow.account == Account::google && brought.error == "access_denied";
        return fail(denied ? "GoogleAccessDenied" : errors_of(flow.account).refused);
    }
    Login login =
        TRY(flow.account == Account::google ? google(brought.code, stop) : subscription(brought.code, stop));
    return Granted{.login = std::move(login), .browser = {}};
}

BrowserSignIn::BrowserSignIn(std::unique_ptr<State> state) : state_(std::move(state)) {}
BrowserSignIn::~BrowserSignIn() = default;

Result<std::unique_ptr<BrowserSignIn>> BrowserSignIn::open(Account account, const Issuer& issuer,
                                                           bool ask_consent_again) {
    // The account needs a row in kFlows, since the result of the search is used unchecked; brantel
    // has none.
    const Flow& flow = *std::ranges::find(kFlows, account, &Flow::account);
    http::Listener listener = TRY(listen(flow, issuer.test));
    std::unique_ptr<State> state(new State{.flow = flow,
                                           .issuer = issuer,
                                           .listener = std::move(listener),
                                           .redirect = {},
                                           .address = {},
                                           .verifier = Secret::take(oauth::random_token()),
                                           .state = Secret::take(oauth::random_token()),
                                           .nonce = Secret::take(oauth::random_token()),
                                           .mutex = {},
                                           .pasted = {},
                                           .woken = {}});
    // The port is known only once the listener is open, and the address below can be written only
    // once the redirect is.
    state->redirect = "http://" + std::string(flow.host) + ":" + std::to_string(state->listener.port()) +
                      std::string(flow.path);
    state->write_address(ask_consent_again);
    return std::unique_ptr<BrowserSignIn>(new BrowserSignIn(std::move(state)));
}

const std::string& BrowserSignIn::address() const { return state_->address; }

Result<void> BrowserSignIn::paste(std::string_view text) {
    const Account account = state_->flow.account;
    // Codex takes its result from the browser alone.
    if (account == Account::codex) return fail("NothingToPaste");
    text = trim(text);
    // One to 4096 visible ASCII characters, so blanks or line breaks in the middle are refused.
    const bool plain = !text.empty() && text.size() <= 4096 &&
                       std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '~'; });
    Brought brought;
    if (account == Account::grok) {
        if (!plain) return fail("InvalidGrokAuthorizationCode");
        brought.code = text;
    } else {
        // The whole address to which the browser was sent, and where it found nobody.
        const std::string_view origin(state_->redirect.data(),
                                      state_->redirect.size() - state_->flow.path.size());
        if (!plain || !text.starts_with(state_->redirect + "?") || text.contains('#'))
            return fail("InvalidGoogleCallbackUrl");
        // Without its origin the text looks like the target of a browser's request, which is what
        // read_result takes.
        text.remove_prefix(origin.size());
        // Looked at ahead of read_result to give a mismatch its own error; read_result would
        // answer it like any other text that is no result.
        auto state = oauth::query_value(text.substr(text.find('?') + 1), "state");
        if (!state || !(Secret::take(std::move(*state)) == state_->state))
            return fail("GoogleOAuthStateMismatch");
        auto result = read_result(text, state_->flow.path, state_->state);
        if (!result) return fail("InvalidGoogleCallbackUrl");
        brought = std::move(*result);
    }
    std::lock_guard lock(state_->mutex);
    // Stored before the wake, so that the woken wait finds it. A second paste replaces one that
    // hasn't been fetched yet.
    state_->pasted = std::move(brought);
    state_->woken.request();
    return {};
}

Result<BrowserSignIn::Granted> BrowserSignIn::wait(const Cancel& given_up, const Cancel& stop) {
    State& state = *state_;
    oauth::CallbackRules rules;
    if (state.flow.account == Account::grok) {  // its page calls by script
        rules.allowed_origin = config::kGrokPageOrigin;
        // In a test the page lies at the test's issuer, so calls are allowed from there instead.
        if (auto url = Url::parse(state.issuer.issuer); url && state.issuer.test)
            rules.allowed_origin = "http://" + url->authority();
    }
    auto is_result = [&](std::string_view target) {
        return read_result(target, state.flow.path, state.state).has_value();
    };
    // The wait watches a single Cancel, so giving up is passed on to the one that a paste also
    // uses.
    const Cancel::Callback wake(given_up, [&] { state.woken.request(); });
    auto call = oauth::wait_for_browser(state.listener, rules, is_result,
                                        Deadline::in_ms(state.flow.lasts_ms), state.woken);
    // Giving up goes before a call that came in meanwhile: its code is not exchanged.
    if (given_up.requested()) return fail("Cancelled");
    if (call) {
        const Secret target = Secret::take(std::move(call->target));
        // Relies on is_result having accepted this same target, so the optional is filled.
        Granted granted =
            TRY(state.exchange(*read_result(target.reveal(), state.flow.path, state.state), stop));
        // The browser is still waiting for its page, and the caller gets it only with a login;
        // when the exchange fails, this line isn't reached.
        granted.browser.emplace(std::move(call->browser));
        return granted;
    }
    if (call.error() == "Timeout") return fail("LoginTimedOut");
    std::unique_lock lock(state.mutex);
    // Woken or failed, but nothing was pasted: the error of the wait itself goes on.
    if (!state.pasted) return std::unexpected(std::move(call).error());
    const Brought brought = *std::exchange(state.pasted, {});
    // Released before the request, so that a paste doesn't block for as long as the issuer takes.
    lock.unlock();
    return state.exchange(brought, stop);
}

}  // namespace zelk::providers
