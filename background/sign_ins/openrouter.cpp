/*
 * Signs in to OpenRouter through the browser and trades the code it brings for an API key. The
 * page sends the browser back to a listener on localhost, and only a call with our random `state`
 * is taken as the answer. The code is then posted together with the verifier, whose hash alone was
 * in the page's address. The browser hears of success last, after the key has been connected.
 */
#include "background/sign_ins/accounts.h"
#include "base/json/writer.h"
#include "base/net/browser_call.h"
#include "base/text/interface_language.h"
#include "base/text/take_start.h"
#include "engine/config/key_files.h"

namespace zelk::background {
namespace {

constexpr int64_t kPatienceMs = 300'000, kAnswerMs = 30'000;

// The query of what our page was called with, when it is about this sign-in: any program and web page can
// call it.
std::string_view result_query(std::string_view target, const Secret& state) {
    // Gives the part after the "?", or nothing: with state S, "/callback?code=a&state=S" becomes
    // "code=a&state=S", while a wrong or missing state gives an empty view. The result points into
    // `target`, which must outlive it.
    constexpr std::string_view kPath = "/callback?";
    if (!take_start(target, kPath)) return {};
    auto given = oauth::query_value(target, "state");
    return given && Secret::take(std::move(*given)) == state ? target : std::string_view();
}

}  // namespace

Result<void> sign_in_openrouter(const ShowStep& show, const Cancel& cancel) {
    constexpr Phrase kUnreachable = "Could not reach OpenRouter"_t;
    const std::string origin = account_places().openrouter;
    // The verifier stays in this process until the exchange, so a code that someone else catches
    // can't be redeemed without it.
    const Secret verifier = Secret::take(oauth::random_token()), state = Secret::take(oauth::random_token());
    // Opened before the address is built, because the way back has to name its port.
    auto listener = http::Listener::open();
    if (!listener) return fail(listener.error().name, "Could not start the sign-in"_t);
    const std::string back = "http://localhost:" + std::to_string(listener->port()) + "/callback";
    const std::string challenge = oauth::pkce_challenge(verifier.reveal());
    const oauth::Field query[] = {{"callback_url", back},
                                  {"code_challenge", challenge},
                                  {"code_challenge_method", "S256"},
                                  {"state", state.reveal()}};
    show({.address = origin + "/auth?" + std::string(oauth::form(query).reveal()), .code = {}});

    auto call = oauth::wait_for_browser(
        *listener, {}, [&](std::string_view target) { return !result_query(target, state).empty(); },
        Deadline::in_ms(kPatienceMs), cancel);
    if (!call && call.error() == "Timeout") return fail("LoginTimedOut", "Sign-in timed out"_t);
    if (!call) return fail(call.error().name, "Sign-in was cancelled"_t);
    // The target holds the code, so it moves into a Secret; `answer` is a view into it, hence this
    // lives to the end.
    const Secret target = Secret::take(std::move(call->target));
    const std::string_view answer = result_query(target.reveal(), state);
    const Secret code = Secret::take(oauth::query_value(answer, "code").value_or(""));
    // The wait ends on a matching state alone, so a refusal arrives here as well, with an `error`
    // or without a code.
    if (code.empty() || oauth::query_value(answer, "error"))
        return fail("AccessDenied", "Sign-in was cancelled"_t);

    std::string body;
    body.reserve(512 + 6 * code.reveal().size());
    json::Writer(body)
        .begin_object()
        .member("code", code.reveal())
        .member("code_verifier", verifier.reveal())
        .member("code_challenge_method", "S256")
        .end_object();
    const Secret wiped = Secret::take(std::move(body));
    http::Request request = oauth::form_request(TRY(Url::parse(origin + "/api/v1/auth/keys")), wiped);
    // The request is built as a form but its body is JSON. This overwrites the first header and so
    // relies on form_request putting the content type there.
    request.headers.front().value = "application/json";
    request.limits.total = Deadline::in_ms(kAnswerMs);
    const http::Response reply = TRY(ask_account(request, kUnreachable, cancel));
    auto document = json::Document::parse(reply.body, {.secret = true});
    if (!document || !config::is_key((*document)["key"].text()))
        return fail("NoKey", "OpenRouter did not return a key"_t);
    TRY(connect_provider({.id = "openrouter",
                          .connection = {},
                          .base_url = {},
                          .model = {},
                          .key = std::string((*document)["key"].text())}));
    // Reached only when the provider is connected; each failure above returns before it.
    call->browser.answer(true);
    return {};
}

}  // namespace zelk::background
