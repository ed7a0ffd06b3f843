#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/files/stamped_lock.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/provider.h"

namespace zelk::providers {

// A login as its file keeps it. Which texts are filled depends on the account.
struct Login {
    std::string account_id;  // all but brantel
    Secret access_token, refresh_token;
    int64_t expires_at_ms{};                           // google: of whole seconds
    std::string issuer, client_id, scope, token_type;  // brantel; client_id: google too
    std::string team_id, team_slug;                    // brantel
    std::string email, dpop_nonce;                     // google
    int64_t refresh_expires_at_s{};                    // google
    Secret dpop_key;                                   // google: 43 characters
    std::vector<std::string> scopes;                   // google
};

// What requests carry of it. It is due for renewal a minute before the end, Google's five.
ResolvedCredential credential_of(Account account, const Login& login);

// Without the lock: either the old login or the new one while another process renews it. Nothing: not signed
// in. InsecureAuthFile; InvalidAuthSession, InvalidChatGptAuthSession, InvalidGrokAuthSession,
// InvalidGoogleSession, GoogleSessionTooLarge, GoogleSessionTooManyAccounts; CredentialStorageUnavailable.
Result<std::optional<Login>> read_login(Account account);

// Changes a login under its lock, which all processes take for it.
class LoginStore {
public:
    enum class Open { existing, create };
    // Nothing: there is no state folder, and none was to be made. LockBusy after 17 seconds without a sign of
    // life of its holder; Cancelled, CredentialStorageUnavailable.
    static Result<std::optional<LoginStore>> lock(Account account, Open open,
                                                  const Cancel& cancel = Cancel::never());

    Result<std::optional<Login>> read() const;  // as read_login
    // Whole or not at all. Google's file keeps its other accounts, and this one becomes the active.
    Result<void> write(const Login& login) const;
    // Only the login that was active. FileNotFound doesn't count. `unsynced`: it is gone, but a power failure
    // may bring it back.
    struct Removed {
        bool removed{}, unsynced{};
    };
    Result<Removed> remove() const;
    // Whether write() would be allowed to. CredentialStorageUnavailable.
    Result<void> check_writable() const;
    void stamp() { lock_.stamp(); }  // before and after each request
    const Folder& folder() const { return folder_; }

private:
    LoginStore(Account account, Folder folder, StampedLock lock)
        : account_(account), folder_(std::move(folder)), lock_(std::move(lock)) {}
    Account account_;
    Folder folder_;
    StampedLock lock_;
};

// Before a sign-in starts: whether its login could be saved. CredentialStorageUnavailable.
Result<void> check_login_can_be_saved(Account account);

}  // namespace zelk::providers
