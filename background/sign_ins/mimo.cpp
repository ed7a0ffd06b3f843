/*
 * Signs in to MiMo through the browser, which brings an API key back in encrypted form. A listener
 * on localhost waits while the person approves on the platform's page, whose address carries our
 * public key and the way back. The reply arrives in the query member `u`, is opened with the
 * private half held by the same SealedAnswer, and its key and address go to connect_provider.
 */
#include <algorithm>

#include "background/sign_ins/accounts.h"
#include "background/sign_ins/sealed_answer.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/net/browser_call.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/key_files.h"

namespace zelk::background {
namespace {

constexpr int64_t kMiMoPatienceMs = 300'000;

// By which the platform lists the key that it makes for this computer.
std::string key_name() {
    // The name is kept so that signing in again asks for a key under the same name. If it can't be
    // saved, it is still used this once.
    const std::string path = state_path("mimo-key-name");
    if (auto known = read_file(path, 256)) {
        const std::string_view name = trim(*known);
        if (!name.empty()) return std::string(name);
    }
    const std::string name = "zelk-" + random_hex(4);
    if (auto state = open_state_folder(StateUse::write)) (void)replace_file(*state, "mimo-key-name", name);
    return name;
}

// What the browser brings: nothing, when it can't be an answer of the platform.
std::string payload_of(std::string_view target) {
    const size_t query = target.find('?');
    if (query == target.npos) return {};
    // Padding is cut off before decoding, so "QUI=" and "QUI" read alike. A query without `u`
    // gives an empty text.
    std::string text = oauth::query_value(target.substr(query + 1), "u").value_or("");
    while (text.ends_with('=')) text.pop_back();
    auto bytes = from_base64url(trim(text));
    // Too few bytes to hold even an empty sealed text count as no answer.
    return bytes && bytes->size() >= SealedAnswer::kLeastBytes ? *std::move(bytes) : std::string();
}

}  // namespace

Result<void> sign_in_mimo(const ShowStep& show, const Cancel& cancel) {
    const std::string origin = account_places().mimo;
    const SealedAnswer sealed;
    auto listener = http::Listener::open();
    // The public key is empty when no key pair could be made; then no reply could be opened.
    if (!listener || sealed.public_key().empty())
        return fail("SignInNotStarted", "Could not start the sign-in"_t);
    const std::string back = "http://localhost:" + std::to_string(listener->port()) + "/", name = key_name(),
                      our_key = sealed.public_key();
    const oauth::Field query[] = {
        {"pk", our_key}, {"redirect_uri", back}, {"kn", "mimocode"}, {"key_name", name}};
    show({.address = origin + "/authorize?" + std::string(oauth::form(query).reveal()), .code = {}});

    // Other calls to the port must not end the wait: "/favicon.ico" has no query, so payload_of
    // gives nothing for it.
    auto call = oauth::wait_for_browser(
        *listener, {}, [](std::string_view target) { return !payload_of(target).empty(); },
        Deadline::in_ms(kMiMoPatienceMs), cancel);
    if (!call && call.error() == "Timeout") return fail("LoginTimedOut", "Sign-in timed out"_t);
    if (!call) return fail(call.error().name, "Sign-in was cancelled"_t);
    const Secret text = sealed.open(payload_of(call->target));
    auto answer = json::Document::parse(std::string(text.reveal()), {.secret = true});
    // The browser learns only whether the reply could be decrypted and parsed; whether it holds a
    // key is checked afterwards.
    const bool read = !text.empty() && answer;
    call->browser.send_to(origin + "/authorize/callback?" +
                          (read ? "status=success" : "status=error&message=decrypt_failed"));
    if (!read) return fail("InvalidAnswer", "MiMo sent an unreadable reply"_t);
    const std::string_view key = (*answer)["sk"].text(), url = (*answer)["url"].text();
    if (!config::is_key(key))
        return fail("NoKey",
                    "MiMo did not send a key. Check that your account has the API platform turned on."_t);
    // An address that isn't https or can't be parsed is dropped, which leaves the base address
    // that stands there.
    return connect_provider(
        {.id = "mimo",
         .connection = {},
         .base_url = url.starts_with("https://") && Url::parse(url) ? std::string(url) : "",
         .model = {},
         .key = std::string(key)});
}

}  // namespace zelk::background
