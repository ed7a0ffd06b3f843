#include "background/sign_ins/sign_in.h"

#include <algorithm>

#include "background/sign_ins/accounts.h"
#include "base/contains.h"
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

constexpr std::string_view kOfEngine[] = {"codex", "grok", "google"};
constexpr int64_t kLongestMs = 600'000;

// The account of the server on this machine: its own program signs in, and opens the browser itself.
Result<void> sign_in_ollama(const ShowStep&, const Cancel& cancel) {
    auto ran = run({.argv = {"ollama", "signin"}}, {.deadline = Deadline::in_ms(kLongestMs)}, cancel);
    if (!ran) return fail("OllamaMissing", "Install Ollama first from ollama.com"_t);
    const std::string said = ran->out + ran->err;
    if (ran->stop == RunResult::Stop::cancelled) return fail("Cancelled", "Sign-in was cancelled"_t);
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
    trace("auth", "login {}: {}", account, ran->err);
    if (ran->stop == RunResult::Stop::cancelled) return fail("Cancelled", "Sign-in was cancelled"_t);
    return fail("SignInFailed", failed);
}

struct SignIn {
    std::string_view id;
    Result<void> (*run)(const ShowStep&, const Cancel&);
};
constexpr SignIn kSignIns[] = {{"mimo", sign_in_mimo},
                               {"copilot", sign_in_copilot},
                               {"kimi-code", sign_in_kimi},
                               {"openrouter", sign_in_openrouter},
                               {"ollama-cloud", sign_in_ollama}};

}  // namespace

bool can_sign_in(std::string_view id) {
    const AccountPlaces places = account_places();
    auto knows = [](std::string_view client, TestSwitch test) {
        return !client.empty() || !test_switch(test).empty();
    };
    if (id == "openrouter") return !places.openrouter.empty();
    if (id == "kimi-code") return !places.kimi.empty() && !places.kimi_client.empty();
    if (id == "copilot") return !places.copilot_client.empty();
    if (id == "mimo") return !places.mimo.empty();
    if (id == "codex") return knows(config::kCodexClientId, TestSwitch::chatgpt_issuer);
    if (id == "grok") return knows(config::kGrokClientId, TestSwitch::grok_issuer);
    if (id == "google") return knows(config::kGoogleClientSecret, TestSwitch::google_client_secret);
    return id == "ollama-cloud";
}

Result<void> sign_in(std::string_view provider, const ShowStep& show, const Cancel& cancel) {
    const auto* found = std::ranges::find(kSignIns, provider, &SignIn::id);
    const bool of_engine = contains(kOfEngine, provider);
    if (found == std::end(kSignIns) && !of_engine) return fail("UnknownProvider", "Could not sign in"_t);
    if (!can_sign_in(provider))
        return fail("CannotSignIn",
                    provider == "google"
                        ? "This build cannot sign in with Google. Paste a Google AI Studio key instead."_t
                        : "This build cannot sign in there. Paste an API key instead."_t);
    return of_engine ? sign_in_by_engine(provider, cancel) : found->run(show, cancel);
}

void forget_sign_in(std::string_view provider) {
    const std::string_view file = provider == "kimi-code" ? "kimi-oauth.json"
                                  : provider == "copilot" ? "copilot-token.json"
                                                          : "";
    if (!file.empty()) (void)::unlink(state_path(file).c_str());
}

}  // namespace zelk::background
