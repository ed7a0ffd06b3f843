/*
 * Runs one sign-in through the browser, with OAuth's authorization code and PKCE, up to the saved
 * login. Once the listener is open, a thread does discovery, finds the client, waits for the
 * browser and redeems the code. Meanwhile the owner follows it through state() and an eventfd that
 * is signalled after each change. The answer arrives at the listener or through paste(), which
 * ends the same wait. A mutex guards the state and the pasted target, as both threads use them.
 */
#include "engine/extensions/mcp/auth/sign_in.h"

#include <fmt/core.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <mutex>

#include "base/contains.h"
#include "base/net/browser_call.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/auth/discovery.h"
#include "engine/extensions/mcp/auth/endpoint.h"
#include "engine/extensions/mcp/auth/sign_in_events.h"

namespace zelk::extensions::mcp {
namespace {

using Stage = SignIn::State::Stage;

// The message for the timeout says "5 minutes" in words, so change both together.
constexpr int64_t kSignInMs = 300'000;
constexpr size_t kMostDetailBytes = 300;
// The full stop is among the blanks because details end up inside brackets: "Code expired."
// becomes "Code expired".
constexpr std::string_view kCallbackPath = "/callback", kBlank = " \t\r\n.";

// "it didn't accept the sign-in (invalid_grant: Code expired)"
std::string with_detail(std::string_view why, std::string_view detail) {
    const std::string shown = short_line(trim(detail, kBlank), kMostDetailBytes);
    return shown.empty() ? std::string(why) : fmt::format("{} ({})", why, shown);
}

// For an answer that gave no tokens, from the most telling reason to the least: the server's own
// error, whatever the status, then the HTTP status, then what is wrong with a 200. The last words
// are for a token that is there, is a string and still wasn't accepted.
std::string words_for_refusal(const http::Response& response) {
    auto body = json::Document::parse(response.body, {.secret = true});
    const bool object = body && body->root().is(json::Kind::object);
    if (object) {
        const std::string_view code = trim((*body)["error"].text()),
                               about = trim((*body)["error_description"].text(), kBlank);
        if (!code.empty()) return about.empty() ? std::string(code) : fmt::format("{}: {}", code, about);
    }
    if (response.status != 200) return fmt::format("its token endpoint answered HTTP {}", response.status);
    if (!object) return "its token endpoint's answer isn't a JSON object";
    const json::Value type = (*body)["token_type"], token = (*body)["access_token"];
    if (!type) return "its token response has no token_type";
    if (!type.string()) return "its token_type isn't a string";
    if (is_one_of(lower_ascii(type.text()), {"dpop", "pop", "mac", "n_a"}))
        return fmt::format("its token is of type {}, which can't be sent as a Bearer token", type.text());
    if (token && !token.string()) return "its access_token isn't a string";
    return token.text().empty() ? "its token response has no access_token"
                                : "its token has characters OAuth doesn't allow";
}

}  // namespace

struct SignIn::Work {
    // Members are set up in the order of their declaration, and the redirect needs the launch and
    // the listener's port, so both must stay above it. The port is asked of the listener, since
    // the launch may not name one.
    Work(const Launch& its_launch, http::Listener its_listener)
        : launch(its_launch),
          listener(std::move(its_listener)),
          redirect(fmt::format("http://{}:{}{}", launch.localhost_callback ? "localhost" : "127.0.0.1",
                               listener.port(), kCallbackPath)),
          changed_fd(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

    const Launch launch;
    const http::Listener listener;
    const std::string redirect;
    // New for each sign-in. The first ties the browser's answer to this attempt; the second stays
    // here until the code is redeemed, and the sign-in page gets only its hash.
    const Secret state_token = Secret::take(oauth::random_token()),
                 verifier = Secret::take(oauth::random_token());
    // Doesn't block, so state() can also be called when nothing has changed.
    const Fd changed_fd;
    const Cancel cancel, woken;  // the second also by what was pasted

    std::mutex mutex;  // for these
    State state;
    std::string pasted;

    SignInPlace place;  // the thread's own, as the next
    oauth::Client client;
    std::string_view at = "discovery";  // what it is about, should it fail now
    Thread thread;                      // last: it uses all of the above

    // The change runs under the mutex, so it must not lock it again. The signal comes after the
    // lock is released, so whoever it wakes needn't wait for it.
    template <typename Change>
    void set(Change change) {
        {
            std::lock_guard lock(mutex);
            change(state);
        }
        ::eventfd_write(changed_fd.get(), 1);
    }

    // Success and failure both end in a last set(), so whoever watches the fd gets to see the
    // final stage.
    void run() {
        auto done = sign_in();
        if (!done) {
            trace("mcp", "no sign-in to {}: {}", launch.name, done.error().name);
            note_sign_in(launch.name, "sign_in_failed", cancel.requested() ? "cancelled" : at);
        }
        set([&](State& now) {
            now.stage = done ? Stage::signed_in : Stage::failed;
            if (!done) now.why = done.error().text.empty() ? "the sign-in was cancelled" : done.error().text;
        });
    }

    // Each step uses what the one before stored: the client needs the place, and the address needs
    // both. If the saved login had "read" and the server has since wanted "write", both are asked
    // for, as the new login takes the old one's place.
    Result<void> sign_in() {
        place = TRY(find_sign_in(launch, cancel));
        // What it had, and what the server wanted beyond that.
        if (auto saved = TRY(load_sign_in(sign_in_key(launch))); saved && !saved->more_scopes.empty())
            for (const auto* scopes : {&saved->scopes, &saved->more_scopes})
                for (const std::string& scope : *scopes)
                    if (!contains(place.scopes, scope)) place.scopes.push_back(scope);
        at = "registration";
        client = TRY(find_client(launch, place, redirect, cancel));
        at = "browser_timeout";
        set([&](State& now) {
            // Address and stage change together, so nobody sees `waiting` without an address to
            // open.
            now.address = address();
            now.stage = Stage::waiting;
        });
        // Only a target with the right path and state counts as the result; a browser's request
        // for an icon, say, doesn't.
        auto call = oauth::wait_for_browser(
            listener, {}, [&](std::string_view target) { return is_result(target); },
            Deadline::in_ms(kSignInMs), woken);
        if (!call && call.error() == "Timeout")
            return fail("SignInFailed", "the browser didn't come back within 5 minutes");
        // "Cancelled" from the wait has two meanings, since a paste also requests `woken`. Only
        // `cancel` tells them apart; if it isn't requested, something was pasted.
        if (cancel.requested() || (!call && call.error() != "Cancelled")) return fail("Cancelled");
        std::string target = call ? call->target : std::string();
        if (!call) {
            std::lock_guard lock(mutex);
            target = pasted;
        }
        auto done = redeem(target);
        // Answered only after the code was redeemed, so the browser's page can show how it really
        // ended. After a paste there is no browser to answer.
        if (call) call->browser.answer(done.has_value());
        return done;
    }

    std::string address() const {
        std::vector<std::string> scopes = place.scopes;
        auto has = [](const std::vector<std::string>& all) {
            return std::ranges::find(all, "offline_access") != all.end();
        };
        // This scope asks for a refresh token. It is added only where the sign-in server lists it,
        // as others might refuse a scope they don't know.
        if (has(place.issuer.scopes) && !has(scopes)) scopes.emplace_back("offline_access");
        const std::string scope = join(scopes, " "), proof = oauth::pkce_challenge(verifier.reveal());
        std::vector<oauth::Field> fields{
            {"response_type", "code"}, {"client_id", client.id}, {"redirect_uri", redirect}};
        if (!scope.empty()) fields.push_back({"scope", scope});
        for (const oauth::Field& field : {oauth::Field{"state", state_token.reveal()},
                                          {"code_challenge", proof},
                                          {"code_challenge_method", "S256"},
                                          {"resource", place.resource}})
            fields.push_back(field);
        const std::string& page = place.issuer.authorization;
        // The page's address may have a query already: /authorize?tenant=a goes on with
        // "&response_type=code", /authorize with "?response_type=code".
        return page + (page.contains('?') ? "&" : "?") + std::string(oauth::form(fields).reveal());
    }

    // A missing field and an empty one both give an empty text. Without a "?" npos + 1 is 0, and
    // the whole target is read as a query.
    static std::string query_of(std::string_view target, std::string_view name) {
        return oauth::query_value(target.substr(target.find('?') + 1), name).value_or("");
    }
    // Uses only what is constant after construction, so paste() may call it from the owner's
    // thread without the lock.
    bool is_result(std::string_view target) const {
        return target.starts_with(std::string(kCallbackPath) + "?") &&
               Secret::take(query_of(target, "state")) == state_token;
    }

    Result<void> redeem(const std::string& target) {
        auto refused = [](std::string why) { return fail("SignInFailed", std::move(why)); };
        at = "mismatch";
        const std::string named = query_of(target, "iss"), error = query_of(target, "error");
        // An issuer in the answer must be the one asked. If there is none, that is refused only
        // where the metadata promised one. This comes before the code is sent anywhere.
        if (named.empty() ? place.issuer.issuer_in_callback : named != place.issuer.issuer)
            return refused("the answer that came back wasn't for this sign-in");
        at = "refused";
        const Secret code = Secret::take(query_of(target, "code"));
        // An error counts even if a code came with it. The description is shown if there is one,
        // otherwise the bare error code.
        if (code.empty() || !error.empty()) {
            const std::string about(trim(query_of(target, "error_description"), kBlank));
            return refused(with_detail("the sign-in page returned an error", about.empty() ? error : about));
        }
        at = "redemption";
        // Redirect and resource must be the same as in address(), and the verifier is the one
        // whose hash went there; the server compares them.
        const oauth::Field fields[] = {{"grant_type", "authorization_code"},
                                       {"code", code.reveal()},
                                       {"redirect_uri", redirect},
                                       {"code_verifier", verifier.reveal()},
                                       {"resource", place.resource}};
        const Secret form = oauth::form(fields, client);
        auto response = ask_endpoint(
            launch.url, oauth::form_request(TRY(Url::parse(place.issuer.token)), form, client), cancel);
        constexpr std::string_view kNotAccepted = "it didn't accept the sign-in";
        if (!response) return refused(with_detail(kNotAccepted, "its token endpoint couldn't be reached"));
        auto answer = oauth::read_answer(*response);
        auto tokens = answer ? oauth::read_tokens(*answer) : std::unexpected(std::move(answer).error());
        // The reason is read from the body, so it must be worked out before the wipe below.
        const std::string why = tokens ? std::string() : words_for_refusal(*response);
        wipe(response->body);
        if (!tokens) return refused(with_detail(kNotAccepted, why));

        SavedSignIn login{.access = {},
                          .refresh = {},
                          .expires_at_ms = {},
                          .token_endpoint = place.issuer.token,
                          .revocation_endpoint = place.issuer.revocation,
                          .resource = place.resource,
                          .client = client,
                          .scopes = place.scopes};
        // Wall time, as the expiry is saved and must mean the same to other processes and after a
        // restart.
        login.take(*tokens, wall_ms());
        const auto saved = save_sign_in(sign_in_key(launch), login);
        // A login that couldn't be saved doesn't fail the sign-in: the stage still becomes
        // signed_in, and `unsaved` says why it wasn't kept.
        if (!saved) set([&](State& now) { now.unsaved = words_for_store_error(saved.error().name); });
        note_sign_in(launch.name, saved ? "signed_in" : "not_saved", saved ? "none" : "store_write_failed");
        return {};
    }
};

Result<std::unique_ptr<SignIn>> SignIn::start(const Launch& launch) {
    TRY(load_sign_in(sign_in_key(launch)));  // whoever can't read it can't save one either
    // Port 0 lets the system choose a free one. The listener is open before the thread starts, so
    // a port in use is reported by start() itself.
    auto listener = http::Listener::open(launch.callback_port.value_or(0));
    if (!listener)
        return fail(listener.error() == "AddressInUse" ? "CallbackPortInUse" : listener.error().name);
    auto work = std::make_unique<Work>(launch, *std::move(listener));
    // The raw pointer stays good when the unique_ptr moves into the SignIn, as the Work itself
    // doesn't move.
    work->thread = TRY(Thread::start("mcp-sign-in", [raw = work.get()] { raw->run(); }));
    return std::unique_ptr<SignIn>(new SignIn(std::move(work)));
}

SignIn::SignIn(std::unique_ptr<Work> work) : work_(std::move(work)) {}
SignIn::~SignIn() {
    // In this order: the thread wakes from `woken` and then looks at `cancel`. The other way round
    // it could take the wake-up for a paste and redeem an empty target.
    work_->cancel.request();
    work_->woken.request();
}

SignIn::State SignIn::state() {
    // Emptied before the state is read: a change that comes in between signals again. Emptied
    // afterwards, that signal would be lost and the owner would miss the change.
    eventfd_t ignored;
    (void)::eventfd_read(work_->changed_fd.get(), &ignored);
    std::lock_guard lock(work_->mutex);
    return work_->state;
}
int SignIn::fd() const { return work_->changed_fd.get(); }

// Takes the whole address from the browser's address bar, for a browser that can't reach the
// listener. Only path and query are used, and text that isn't this sign-in's result is ignored.
void SignIn::paste(std::string_view address) {
    const auto url = Url::parse(trim(address));
    if (!url || !work_->is_result(url->target)) return;
    std::lock_guard lock(work_->mutex);
    // Only the first paste counts, and only while the browser is awaited. The target is stored
    // before the wake-up, so the thread finds it there.
    if (work_->state.stage != Stage::waiting || !work_->pasted.empty()) return;
    work_->pasted = url->target;
    work_->woken.request();
}

}  // namespace zelk::extensions::mcp
