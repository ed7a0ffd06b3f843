#pragma once
#include <span>
#include <string>
#include <string_view>

#include "background/sign_ins/sign_in.h"
#include "base/crypto/secret.h"
#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/net/oauth.h"
#include "base/text/interface_language.h"

// What the sign-ins share: where the accounts are, how they are asked, how a provider becomes connected.
namespace zelk::background {

struct AccountPlaces {  // of the build, or of a test; empty: not known
    std::string openrouter;
    std::string kimi, kimi_client, kimi_models;
    std::string github, github_api, copilot_client, copilot_models;
    std::string mimo;
    int64_t second_ms = 1000;  // shorter in a test
};
AccountPlaces account_places();

// The error has `unreachable` as its text when nobody answers.
Result<http::Response> ask_account(const http::Request& request, Phrase unreachable, const Cancel& cancel);

struct ConnectedProvider {
    std::string id;
    std::string
        connection;        // its entry in the settings, as JSON; empty: as it is, or as the catalogue has it
    std::string base_url;  // in place of the one that stands there
    std::string model;     // to begin with, unless one was chosen before
    std::string key;       // or config::kSignedIn
};
Result<void> connect_provider(const ConnectedProvider& provider);

// Such an entry; `auth` and `models`, what is known of each, are JSON.
std::string chat_connection(std::string_view base_url, std::string_view auth, std::string_view models);

// A sign-in by a code that the person types on a page, or that is in its address.
struct DeviceSignIn {
    std::string device, token;  // addresses
    std::string client_id, scope;
    std::string page;       // where the answer names none
    http::Headers headers;  // besides the usual ones
    Phrase unreachable, not_started;
    Phrase unreadable;  // a poll that isn't answered in JSON ends it so; empty: it goes on
};
// The answer with a string "access_token".
Result<json::Document> sign_in_by_code(const DeviceSignIn& how,
                                       const std::function<void(const SignInStep&)>& show,
                                       const Cancel& cancel);

// Tokens that we renew ourselves, in the state folder.
inline constexpr std::string_view kKimiFile = "kimi-oauth.json", kCopilotFile = "copilot-token.json";

using ShowStep = std::function<void(const SignInStep&)>;
Result<void> sign_in_openrouter(const ShowStep& show, const Cancel& cancel);
Result<void> sign_in_mimo(const ShowStep& show, const Cancel& cancel);
Result<void> sign_in_kimi(const ShowStep& show, const Cancel& cancel);
Result<void> sign_in_copilot(const ShowStep& show, const Cancel& cancel);

}  // namespace zelk::background
