/*
 * Signs in to GitHub Copilot and hands out the short-lived token that its requests need.
 * sign_in_copilot gets a GitHub account token by a code shown to the person and stores it as the
 * key of the copilot provider. copilot_token trades that key for a Copilot token, which it keeps
 * in kCopilotFile and returns as JSON while it lasts. Both change things only under the lock on
 * that file, so that a renewal and a new sign-in don't mix two accounts.
 */
#include <unistd.h>

#include "background/engine/engine_files.h"
#include "background/providers/providers.h"
#include "background/sign_ins/accounts.h"
#include "background/sign_ins/token_file.h"
#include "background/sign_ins/tokens.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "engine/config/key_files.h"

namespace zelk::background {
namespace {

constexpr Phrase kNoGitHub = "Could not reach GitHub"_t, kUnreadable = "GitHub sent an unexpected reply"_t;
constexpr int64_t kCopilotBeforeS = 120;

// The margin renews a token before it can run out in use: with 120 seconds, one that expires at
// 1000 is good up to 879 and refused from 880 on. A missing expiry counts as 0, so as run out.
bool copilot_lasts(json::Value kept, int64_t seconds = kCopilotBeforeS) {
    return kept["expires_at"].integer().value_or(0) > wall_ms() / 1000 + seconds &&
           config::is_key(kept["token"].text());
}

// The same for the file and for the engine, which keeps a token as long as it is good.
std::string with_expiry(json::Value answer, bool for_engine) {
    std::string text;
    // JSON escaping makes at most six bytes of one, so the token fits without the string growing
    // and leaving copies in freed memory.
    text.reserve(128 + 6 * answer["token"].raw().size());
    json::Writer out(text);
    out.begin_object().member("token", answer["token"].text());
    const auto until = answer["expires_at"].integer();
    // An expiry that is missing, zero or negative becomes null in the file, which copilot_lasts
    // takes as run out; the engine gets no such member.
    if (until && *until > 0)
        out.member("expires_at", *until);
    else if (!for_engine)
        out.key("expires_at").null();
    out.end_object();
    return text;
}

}  // namespace

Result<void> sign_in_copilot(const ShowStep& show, const Cancel& cancel) {
    const AccountPlaces places = account_places();
    const DeviceSignIn how{.device = places.github + "/login/device/code",
                           .token = places.github + "/login/oauth/access_token",
                           .client_id = places.copilot_client,
                           .scope = "read:user",
                           .page = places.github + "/login/device",
                           .headers = {},
                           .unreachable = kNoGitHub,
                           .not_started = "GitHub did not start the sign-in"_t,
                           .unreadable = kUnreadable};
    const json::Document answer = TRY(sign_in_by_code(how, show, cancel));
    const std::string_view token = answer["access_token"].text();
    if (!config::is_key(token)) return fail("NoToken", kUnreadable);
    // Under the lock: who renews the last account's token must not keep it for this one.
    TokenFile file = TRY(TokenFile::lock(std::string(kCopilotFile), cancel));
    TRY(connect_provider(
        {.id = "copilot",
         .connection = chat_connection(places.copilot_models, own_command_auth({"copilot-token"}),
                                       R"({"gpt-4.1":{"context_window":128000,"max_output_tokens":16384,)"
                                       R"("supports_tool_use":true,"supports_vision":true}})"),
         .base_url = {},
         .model = "gpt-4.1",
         .key = std::string(token)}));
    forget_sign_in("copilot");
    return {};
}

Result<Secret> copilot_token(const Cancel& cancel) {
    if (const json::Document kept = read_token_file(kCopilotFile); copilot_lasts(kept.root()))
        return Secret::take(with_expiry(kept.root(), true));
    TokenFile file = TRY(TokenFile::lock(std::string(kCopilotFile), cancel));
    const json::Document old = file.read();  // another process may have renewed it meanwhile
    if (copilot_lasts(old.root())) return Secret::take(with_expiry(old.root(), true));
    const json::Document keys = read_provider_keys();
    const std::string_view account = keys["copilot"].text();
    if (!config::is_key(account)) return fail("NotSignedIn", "Not signed in to GitHub Copilot"_t);

    http::Request request;
    request.url = TRY(Url::parse(account_places().github_api + "/copilot_internal/v2/token"));
    request.headers = {{"Accept", "application/json"}, {"Authorization", "token " + std::string(account)}};
    request.limits.total = Deadline::in_ms(15'000);
    request.limits.body_bytes = 64 << 10;
    auto response = ask_account(request, kNoGitHub, cancel);
    // Authorization must stay the last header, since back() is how this copy of the account token
    // is found and wiped.
    wipe(request.headers.back().value);
    // With GitHub out of reach the margin falls to 0: a token with 60 seconds left, refused by the
    // checks above, still serves.
    if (!response && copilot_lasts(old.root(), 0)) return Secret::take(with_expiry(old.root(), true));
    if (!response) return std::unexpected(std::move(response).error());
    auto answer = json::Document::parse(response->body, {.secret = true});
    if (!answer) return fail("InvalidAnswer", kUnreadable);
    if (!config::is_key((*answer)["token"].text())) {
        const std::string_view why = (*answer)["message"].text();
        if (why.empty()) return fail("NoAccess", "This GitHub account has no Copilot access"_t);
        return fail("NoAccess", printable(why));
    }
    // The file may need a null expiry that the engine must not see, hence two texts. If the write
    // fails, the token is returned all the same and the next call asks GitHub again.
    const Secret next = Secret::take(with_expiry(answer->root(), false));
    (void)file.write(next.reveal());
    return Secret::take(with_expiry(answer->root(), true));
}

}  // namespace zelk::background
