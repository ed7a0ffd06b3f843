#pragma once
#include <span>
#include <string_view>

namespace zelk::test {

// One that issues tokens: its paths (empty: it has none of that kind) and its ways.
struct Issuer {
    std::string_view name, root;  // the root stands before each path
    std::string_view page, device, token, user_info, revocation, teams, registration;
    bool discovery = false;  // its endpoints can be looked up
    bool proofs = false;     // wants to see that the same key is behind each request
    bool id_tokens = false;
    bool json_refresh = false;  // takes a refresh token as JSON only
    // In place of tokens: a key for a code, or for nobody but who made the page's "pk".
    enum class Gives { tokens, key, sealed_key } gives{};
    enum class Access { opaque, with_account, with_team, with_owner } access{};
    // "VARIABLE=PATH" with the path below the server's address, or "VARIABLE:TEXT" as it is.
    std::span<const std::string_view> environment;
};

std::span<const Issuer> issuers();

constexpr std::string_view kClientSecret = "hush-hush";  // of those with proofs
// Under which ChatGPT's access tokens name the account.
constexpr std::string_view kChatGptClaim = "https://chatgpt.example/auth";

}  // namespace zelk::test
