#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/sync/cancel.h"

// Tokens that are gone here and couldn't be revoked at their issuer yet. Each kind has a list in the state
// folder, at most 8 entries for at most 30 days, which all processes work off together: who sends an entry
// claims it first.
namespace zelk::providers {

enum class SignOutKind { codex, grok, google, brantel, mcp };

struct KeptSignOut {
    Secret refresh_token;  // never empty; tells the entries apart
    Secret access_token;
    std::string issuer, client_id;                                  // brantel; client_id: mcp too
    std::string token_type_hint, revocation_endpoint, client_auth;  // mcp
    Secret client_secret;                                           // mcp
    std::string server_url;                                         // mcp
};

struct SendingClaim {
    int64_t pid{}, until_ms{};
    bool operator==(const SendingClaim&) const = default;
};

// Keeps the tokens, claimed for a try that starts now. InvalidKeptSignOut, KeptSignOutsUnavailable, LockBusy,
// errors of the disk.
Result<SendingClaim> keep_sign_out_for_sending(SignOutKind kind, const KeptSignOut& tokens);
// The claimed entry after its try: `settled` when it was revoked or never can be, else it waits for another.
void finish_sign_out(SignOutKind kind, const KeptSignOut& tokens, const SendingClaim& claim, bool settled);

// Gives them all up: a later try would do harm. The person is told.
void drop_sign_outs(SignOutKind kind);

// Whether another try is pointless: the tokens can never be revoked.
bool is_hopeless(const Error& error);

// Sends one entry. Who works off a list passes what talks to its issuers.
using Revoke = std::function<Result<void>(const KeptSignOut& tokens, const Cancel& cancel)>;

struct SignOutSweep {
    size_t revoked{};
    uint32_t to_tell{};  // given up before they could be revoked: the person is told once
    std::optional<SendingClaim> telling;
};
// Sends what no live process is sending. `begins` is called once, before the first request.
SignOutSweep sweep_sign_outs(SignOutKind kind, const Revoke& revoke, const std::function<void()>& begins,
                             const Cancel& cancel);
// After a sweep with something to tell: whether the person has read it.
void settle_telling(SignOutKind kind, const SignOutSweep& sweep, bool told);
// "2 earlier MCP sign-outs were dropped before zelk could revoke them; they may stay active until they
// expire."
std::string dropped_sign_outs_text(std::string_view label, uint32_t count);

}  // namespace zelk::providers
