/*
 * Signs in to Kimi Code and keeps its access token fresh. sign_in_kimi gets a pair of tokens by a
 * code shown to the person, writes them to kKimiFile and then connects the provider, whose key is
 * only a marker. kimi_token answers from that file while the access token lasts, and otherwise
 * trades the refresh token for a new one under the file's lock. The sign-in, the renewal and the
 * engine's own requests carry the same identity headers, which is why the device id is kept on
 * disk.
 */
#include <sys/utsname.h>

#include <algorithm>

#include "background/providers/providers.h"
#include "background/sign_ins/accounts.h"
#include "background/sign_ins/token_file.h"
#include "background/sign_ins/tokens.h"
#include "base/crypto/random.h"
#include "base/files/home.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/key_files.h"
#include "engine/config/provider_keys.h"

namespace zelk::background {
namespace {

constexpr std::string_view kKimiPage = "https://www.kimi.com";
constexpr Phrase kNoKimi = "Could not reach Kimi"_t;
constexpr int64_t kKimiBeforeS = 300, kUntoldLifeS = 3600;

int64_t now_s() { return wall_ms() / 1000; }

// It stays the same, so that the account lists this computer once.
std::string device_id() {
    // An id that is missing or unusable is replaced by a new random one. If the state folder can't
    // be written, that id still serves this call, but the next call makes another.
    const std::string path = state_path("kimi-device-id");
    if (auto known = read_file(path, 256)) {
        const std::string_view id = trim(*known);
        if (config::is_key(id)) return std::string(id);
    }
    const std::string id = random_hex(16);
    if (auto state = open_state_folder(StateUse::write)) (void)replace_file(*state, "kimi-device-id", id);
    return id;
}

// Kimi wants to know program and device with each request.
http::Headers identity() {
    // Zeroed first, because the result of uname isn't looked at: if it fails, the machine name is
    // an empty string and not whatever lay in memory.
    utsname machine{};
    ::uname(&machine);
    return {{"X-Msh-Platform", "kimi_cli"}, {"X-Msh-Version", "1.0.0"},
            {"X-Msh-Device-Name", "zelk"},  {"X-Msh-Device-Model", std::string("Linux ") + machine.machine},
            {"X-Msh-Os-Version", "Linux"},  {"X-Msh-Device-Id", device_id()}};
}

// What the file keeps of an answer. One that brings no refresh token leaves the old one good.
std::string saved(json::Value answer, std::string_view old_refresh) {
    std::string text;
    text.reserve(256 + 6 * answer.raw().size() + 6 * old_refresh.size());
    const std::string_view refresh = answer["refresh_token"].string().value_or(old_refresh);
    // The answer gives a lifetime, the file a point in time: 900 seconds received at 5000 become
    // an expiry of 5900. Without a usable number an hour is assumed. The cap of 2^30 seconds keeps
    // an absurd value from overflowing the sum.
    const uint64_t life =
        std::min<uint64_t>(answer["expires_in"].unsigned_().value_or(kUntoldLifeS), 1u << 30);
    json::Writer out(text);
    out.begin_object().member("access_token", answer["access_token"].text());
    write_or_null(out, "refresh_token", refresh);
    out.member("expires_at", uint64_t(now_s()) + life).end_object();
    return text;
}

// For the engine, which sends the headers along.
Secret printed(json::Value login) {
    std::string text;
    // The fixed part has to hold the headers too; the rest is room for a token whose bytes are all
    // escaped, so that the string needn't move and leave a copy behind.
    text.reserve(1024 + 6 * login["access_token"].raw().size());
    json::Writer out(text);
    out.begin_object().member("token", login["access_token"].text());
    out.member("expires_at", login["expires_at"].integer().value_or(0)).key("headers").begin_object();
    for (const http::Header& header : identity()) out.member(header.name, header.value);
    out.end_object().end_object();
    return Secret::take(std::move(text));
}

// The comparison is strict: with a margin of 300, a login that expires at 10000 is used up to 9699
// and renewed from 9700 on. A margin of 0 asks whether it is good at this moment.
bool kimi_lasts(json::Value login, int64_t seconds) {
    return login["expires_at"].integer().value_or(0) > now_s() + seconds &&
           config::is_key(login["access_token"].text());
}

}  // namespace

Result<void> sign_in_kimi(const ShowStep& show, const Cancel& cancel) {
    const AccountPlaces places = account_places();
    const DeviceSignIn how{.device = places.kimi + "/api/oauth/device_authorization",
                           .token = places.kimi + "/api/oauth/token",
                           .client_id = places.kimi_client,
                           .scope = {},
                           .page = std::string(kKimiPage),
                           .headers = identity(),
                           .unreachable = kNoKimi,
                           .not_started = "Kimi did not start the sign-in"_t,
                           .unreadable = {}};
    const json::Document answer = TRY(sign_in_by_code(how, show, cancel));
    // Checked before the file is touched, so a sign-in that brings no token leaves an earlier
    // login as it was.
    if (!config::is_key(answer["access_token"].text())) return fail("NoToken", "Kimi sent no token"_t);
    {
        // The tokens are written before the provider is connected: once the settings name it,
        // kimi_token has something to read. The block ends the life of `file` before
        // connect_provider runs.
        TokenFile file = TRY(TokenFile::lock(std::string(kKimiFile), cancel));
        // No old refresh token is passed, or one of an earlier account could end up beside the new
        // access token.
        const Secret text = Secret::take(saved(answer.root(), {}));
        TRY(file.write(text.reveal()));
    }
    // The key is a marker, not the token, which changes with each renewal and stays in the file;
    // the engine gets it through the kimi-token command.
    return connect_provider({.id = "kimi-code",
                             .connection = chat_connection(
                                 places.kimi_models, own_command_auth({"kimi-token"}),
                                 R"({"kimi-for-coding":{"context_window":262144,"max_output_tokens":32768,)"
                                 R"("supports_tool_use":true,"supports_vision":false}})"),
                             .base_url = {},
                             .model = "kimi-for-coding",
                             .key = std::string(config::kSignedIn)});
}

Result<Secret> kimi_token(const Cancel& cancel) {
    // The usual case needs neither lock nor network; the same check is made again once the lock is
    // held.
    if (const json::Document login = read_token_file(kKimiFile); kimi_lasts(login.root(), kKimiBeforeS))
        return printed(login.root());
    TokenFile file = TRY(TokenFile::lock(std::string(kKimiFile), cancel));
    const json::Document login = file.read();  // another process may have renewed it meanwhile
    if (kimi_lasts(login.root(), kKimiBeforeS)) return printed(login.root());
    const Secret refresh(login["refresh_token"].text());
    if (refresh.empty()) return fail("NotSignedIn", "Not signed in to Kimi Code"_t);

    // What can't be had now says nothing about the sign-in: it goes on as long as it lasts.
    auto later = [&](Error why) -> Result<Secret> {
        // Here without the margin: a login with 200 seconds left was too old for the checks above
        // but is still returned when the renewal can't be had.
        if (kimi_lasts(login.root(), 0)) return printed(login.root());
        return std::unexpected(std::move(why));
    };
    // The old token is worth nothing once the new one is there: first it is sure that it can be saved.
    if (auto writable = file.write(login.text()); !writable) return later(writable.error());
    const AccountPlaces places = account_places();
    const oauth::Field fields[] = {{"client_id", places.kimi_client},
                                   {"grant_type", "refresh_token"},
                                   {"refresh_token", refresh.reveal()}};
    const Secret form = oauth::form(fields);
    auto url = Url::parse(places.kimi + "/api/oauth/token");
    if (!url) return later(fail("CannotSignIn", "This build cannot sign in to Kimi Code"_t).error());
    http::Request request = oauth::form_request(std::move(*url), form);
    const http::Headers who = identity();
    request.headers.insert(request.headers.end(), who.begin(), who.end());
    file.stamp();
    auto response = ask_account(request, kNoKimi, cancel);
    file.stamp();
    if (!response) return later(response.error());
    auto answer = oauth::read_answer(*response);
    // Tells a service that is out of order from a refusal. A 503 whose error has no text goes to
    // `later`, so the old login may still serve; a 401 without text counts as a refusal and falls
    // through to ExpiredToken.
    const bool says_nothing = !answer && answer.error().text.empty() && response->status != 401;
    if (says_nothing)  // overloaded, or a hotel's login page
        return later(fail("AccountUnreachable", kNoKimi).error());
    if (!answer || !config::is_key((*answer)["access_token"].text()))
        return fail("ExpiredToken", "Kimi Code connection expired. Connect again in Settings."_t);
    const Secret text = Secret::take(saved(answer->root(), refresh.reveal()));
    (void)file.write(text.reveal());
    // Read back from the saved text and not taken from the answer, because `printed` needs the
    // expires_at that `saved` worked out; the answer has only a lifetime.
    auto renewed = json::Document::parse(std::string(text.reveal()), {.secret = true});
    return printed(renewed->root());
}

}  // namespace zelk::background
