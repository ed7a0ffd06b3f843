#pragma once
#include <optional>

#include "engine/providers/auth/account.h"
#include "engine/providers/provider.h"

namespace zelk::providers {

// What the store is asked for, whatever a caller's RefreshPolicy is called.
enum class Renewal {
    when_due,  // less than a minute left, of Google's less than 301 seconds
    always,
    if_still_saved,  // due, or the refused token is still the saved one
    never            // reads without a lock
};

// The account's token, renewed at its issuer where that is asked for. All processes send one request for it;
// once that is out it runs to its end, also when the caller is cancelled. Nothing: not signed in.
//
// The issuer has ended the login, which is gone here too: CredentialRefreshRejected, GoogleSignInRequired.
// The issuer answered for another account: ChatGptAccountChanged, GrokAccountChanged; the login is gone. All
// other errors leave it as it was: network errors, OAuthRequestFailed, InvalidOAuthResponse, LockBusy,
// CredentialStorageUnavailable, ClientIdMissing…
Result<std::optional<ResolvedCredential>> account_credential(Account account, Renewal renewal,
                                                             const Secret* refused, const Cancel& cancel);
// Whether the last renewal here failed for lack of a way to the issuer.
bool is_issuer_out_of_reach(Account account);

}  // namespace zelk::providers
