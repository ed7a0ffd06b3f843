/*
 * Finds out how a provider is signed in to, does it, and later removes the file it left. One table
 * holds for each id the function to run, a test whether this build can use it, and the token file.
 * `sign_in` looks the id up, applies the test, and calls the row's function or, where that is
 * null, starts our own program with `login`. Both ways of running another program share one time
 * limit and turn its end into a named error with a sentence for people.
 */
#include "background/sign_ins/sign_in.h"

#include <algorithm>

#include "background/sign_ins/accounts.h"
#include "base/files/home.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/test_switches.h"
#include "base/text/interface_language.h"
#include "base/trace/trace.h"
#include "engine/config/provider_keys.h"
#include "engine/config/service.h"

namespace zelk::background {
namespace {

// Ten minutes: 600'000 ms / 60'000. It bounds both child programs, which wait for a person who may
// have walked away.
constexpr int64_t kLongestMs = 600'000;

// The account of the server on this machine: its own program signs in, and opens the browser itself.
Result<void> sign_in_ollama(const ShowStep&, const Cancel& cancel) {
    auto ran = run({.argv = {"ollama", "signin"}}, {.deadline = Deadline::in_ms(kLongestMs)}, cancel);
    if (!ran) return fail("OllamaMissing", "Install Ollama first from ollama.com"_t);
    const std::string said = ran->out + ran->err;
    // Looked at before the exit status, or a program that was stopped would be reported below as a
    // sign-in that failed.
    if (ran->stop == RunResult::Stop::cancelled) return fail("Cancelled", "Sign-in was cancelled"_t);
    // A failing exit that says "already signed in" is a success here, and the provider is
    // connected as after a new sign-in.
    if (!ran->end.ok() && !said.contains("already signed in")) {
        if (said.contains("connect") || said.contains("refused"))
            return fail("OllamaNotRunning", "Start the Ollama app, then try again"_t);
        return fail("OllamaSignInFailed", "Ollama sign-in did not finish"_t);
    }
    return connect_provider(
        {.id = "ollama-cloud",
         .connection =
             chat_connection("http://localhost:11434/v1", R"({"type":"none"})",
                             R"({"gpt-oss:120b-cloud":{"context_window":131072,"max_output_tokens":32768,)"
                             R"("supports_tool_use":true,"supports_vision":false}})"),
         .base_url = {},
         .model = "gpt-oss:120b-cloud",
         .key = std::string(config::kSignedIn)});
}

// Our own program does it, which opens the browser, and uses the account from then on.
Result<void> sign_in_by_engine(std::string_view account, const Cancel& cancel) {
    constexpr Phrase failed = "Could not sign in"_t;
    auto ran =
        run({.argv = {own_program_to_keep(), "login", std::string(account)}, .out = Command::Stream::null},
            {.deadline = Deadline::in_ms(kLongestMs)}, cancel);
    if (!ran) return fail("SignInFailed", failed);
    if (ran->end.ok()) return {};
    // The program's own words go to the trace, the person gets the general sentence. A good exit
    // has returned above, so a cancel that comes too late doesn't undo a finished sign-in.
    trace("auth", "login {}: {}", account, ran->err);
    if (ran->stop == RunResult::Stop::cancelled) return fail("Cancelled", "Sign-in was cancelled"_t);
    return fail("SignInFailed", failed);
}

// The switch lets a test use the sign-in in a build whose client constant is empty.
template <const std::string_view& kClient, TestSwitch kTest>
bool knows_client(const AccountPlaces&) {
    return !kClient.empty() || !test_switch(kTest).empty();
}

struct SignIn {
    std::string_view id;
    Result<void> (*run)(const ShowStep&, const Cancel&);  // null: the engine's own
    bool (*is_known)(const AccountPlaces&);               // to this build
    std::string_view tokens{};                            // their file, where it is ours
};
constexpr SignIn kSignIns[] = {
    {"mimo", sign_in_mimo, [](const AccountPlaces& at) { return !at.mimo.empty(); }},
    {"copilot", sign_in_copilot, [](const AccountPlaces& at) { return !at.copilot_client.empty(); },
     kCopilotFile},
    {"kimi-code", sign_in_kimi,
     [](const AccountPlaces& at) { return !at.kimi.empty() && !at.kimi_client.empty(); }, kKimiFile},
    {"openrouter", sign_in_openrouter, [](const AccountPlaces& at) { return !at.openrouter.empty(); }},
    {"ollama-cloud", sign_in_ollama, [](const AccountPlaces&) { return true; }},
    {"codex", nullptr, knows_client<config::kCodexClientId, TestSwitch::chatgpt_issuer>},
    {"grok", nullptr, knows_client<config::kGrokClientId, TestSwitch::grok_issuer>},
    {"google", nullptr, knows_client<config::kGoogleClientSecret, TestSwitch::google_client_secret>}};

// Null for an id that isn't in the table. The table is static, so the pointer stays good.
const SignIn* find_sign_in(std::string_view id) {
    const auto* found = std::ranges::find(kSignIns, id, &SignIn::id);
    return found == std::end(kSignIns) ? nullptr : found;
}

}  // namespace

bool can_sign_in(std::string_view id) {
    const SignIn* found = find_sign_in(id);
    return found && found->is_known(account_places());
}

Result<void> sign_in(std::string_view provider, const ShowStep& show, const Cancel& cancel) {
    const SignIn* found = find_sign_in(provider);
    if (!found) return fail("UnknownProvider", "Could not sign in"_t);
    // Asked here too, so a caller that skipped `can_sign_in` gets an error and no sign-in is
    // started.
    if (!can_sign_in(provider))
        return fail("CannotSignIn",
                    provider == "google"
                        ? "This build cannot sign in with Google. Paste a Google AI Studio key instead."_t
                        : "This build cannot sign in there. Paste an API key instead."_t);
    return found->run ? found->run(show, cancel) : sign_in_by_engine(provider, cancel);
}

void forget_sign_in(std::string_view provider) {
    // Does nothing for unknown ids and for rows without a file of ours. The result of the removal
    // is ignored: a file that is already gone is no error.
    if (const SignIn* found = find_sign_in(provider); found && !found->tokens.empty())
        (void)::unlink(state_path(found->tokens).c_str());
}

}  // namespace zelk::background
