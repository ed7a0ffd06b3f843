#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/p256.h"
#include "base/crypto/secret.h"
#include "base/json/json.h"
#include "base/net/http_client.h"

// What every sign-in by OAuth says and hears. Nothing is sent from here: some callers wait for their answers,
// others must not. The little server that the browser comes back to is oauth_callback.h.
namespace zelk::oauth {

std::string random_token();  // 43 characters: a verifier, state or nonce
std::string pkce_challenge(std::string_view verifier);

struct Field {
    std::string_view name, value;
};
struct Client {
    std::string id;  // empty: the fields say it, or the issuer needs none
    Secret secret;
    enum class Method { none, basic, post } method{};
};
// A form's body, or an address's query: in the order given, the client's own fields last.
Secret form(std::span<const Field> fields, const Client& client = {});
// A POST that asks for JSON, for 15 seconds and 64 KiB of answer. The form must outlive it.
http::Request form_request(Url url, const Secret& form, const Client& client = {});

// All readers fail with AuthorizationPending, SlowDown, AccessDenied, ExpiredToken, InvalidClient or
// InvalidGrant, as the answer says. InvalidOAuthResponse: it can't be understood, as a hotel's login page.
// OAuthRequestFailed: all else, also redirects, 429 and 5xx, which say nothing about a sign-in. The text is
// the answer's own word where it refuses ("use_dpop_nonce"): printable and short, else empty.
Result<void> check_answer(const http::Response& response);  // for revocations, whose answers are empty
Result<json::Document> read_answer(const http::Response& response);

struct Tokens {
    Secret access, refresh, id;           // `access` is there and fits a header, the others may be empty
    std::string type, scope;              // as sent; never a type that can't go as "Bearer"
    std::optional<int64_t> expires_in_s;  // above 0; in milliseconds it still can be added to a clock
};
Result<Tokens> read_tokens(const json::Document& answer);

struct Metadata {  // empty: not named. Addresses are http or https; whether to go there is for the caller
    std::string issuer, authorization, token, device, registration, revocation;
    std::vector<std::string> scopes, client_methods, challenge_methods;
    bool issuer_in_callback{}, client_id_by_address{};
};
// InvalidIssuer, unless it is the document of exactly that issuer.
Result<Metadata> read_metadata(const http::Response& response, std::string_view issuer);

struct DeviceCode {
    Secret code;
    std::string user_code, address;  // with the code in it, where there is such a one
    int64_t interval_ms{}, lasts_ms{};
};
Result<DeviceCode> read_device_code(const http::Response& response);
// How long to wait before asking again; nothing: that error was the last word.
std::optional<int64_t> next_try(DeviceCode& code, const Error& last);

// What a JSON Web Token says; its signature isn't looked at. InvalidJwt.
Result<json::Document> token_claims(std::string_view token);

// The DPoP header of a POST to that address, which has no query: it proves that we hold the key.
// InvalidDpopUrl.
Result<std::string> dpop_proof(const P256Key& key, std::string_view url, int64_t now_s, std::string_view id,
                               std::string_view nonce = {});

}  // namespace zelk::oauth
