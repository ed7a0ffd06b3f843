#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/crypto/p256.h"
#include "base/crypto/secret.h"
#include "base/net/http_client.h"
#include "base/net/oauth.h"
#include "engine/providers/auth/account.h"

// What renewals and sign-ins ask an issuer.
namespace zelk::providers {

struct IssuerAnswer {
    http::Response http;  // its body is wiped
    std::string nonce;    // for the next proof of the same key
    explicit IssuerAnswer(http::Response response) : http(std::move(response)) {}
    IssuerAnswer(IssuerAnswer&&) = default;
    IssuerAnswer& operator=(IssuerAnswer&&) = default;
    ~IssuerAnswer() { wipe(http.body); }
};

// OAuthResponseTooLarge, network errors.
Result<IssuerAnswer> ask_issuer(const http::Request& request, const Cancel& cancel);

Result<IssuerAnswer> post_form(const std::string& address, std::span<const oauth::Field> fields,
                               const Cancel& cancel);

// What Brantel's issuer says of itself. A test's may only name addresses of this machine:
// InvalidE2EOAuthEndpoint; another issuer than the build's or a test's: InvalidE2EOAuthIssuer.
Result<oauth::Metadata> discover(const std::string& issuer, const Cancel& cancel);

// Posts the form with a proof that we hold the key. The issuer may want a nonce or another time first: up to
// four requests go out, `before` each one.
Result<IssuerAnswer> ask_with_proof(const P256Key& key, const std::string& address, const Secret& form,
                                    std::string nonce, const std::function<void()>& before,
                                    const Cancel& cancel);

// Whose token that is, of Codex and Grok. InvalidChatGptAccessToken, InvalidGrokAccessToken,
// GrokUserInfoRequestFailed, InvalidGrokUserInfoResponse, network errors.
Result<std::string> account_of_token(Account account, const Issuer& issuer, const Secret& access_token,
                                     const Cancel& cancel);
// As far as the token itself says it: nothing where the issuer must be asked.
Result<std::optional<std::string>> account_in_token(Account account, const Secret& access_token);

// The errors that carry the issuer's name.
struct IssuerErrors {
    std::string_view request_failed, invalid_answer, no_refresh_token, account_changed, refused;
};
const IssuerErrors& errors_of(Account account);

}  // namespace zelk::providers
