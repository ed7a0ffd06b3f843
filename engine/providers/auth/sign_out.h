#pragma once
#include <functional>
#include <optional>

#include "engine/providers/auth/account.h"
#include "engine/providers/auth/sign_out_queue.h"

namespace zelk::providers {

// A login that is gone here and lies in its list (sign_out_queue.h) until its issuer has revoked it.
struct Revocation {
    Account account{};
    KeptSignOut tokens;
    std::optional<SendingClaim> claim;  // nothing: it couldn't be kept, so that there is only this one try
};

struct SignedOut {
    bool removed{};                        // false: nobody was signed in
    bool unsynced{};                       // gone, but a power failure may bring it back
    bool unreadable{};                     // a login was there that couldn't be read, nor be revoked
    std::optional<Revocation> revocation;  // hand it to one of the two below
};
// Removes the login from this machine, at once. Google's tokens are revoked only with `disconnect`: that ends
// zelk's connection to the account on all machines. SessionDeleteFailed, LockBusy, errors of the disk: the
// login is still there.
Result<SignedOut> sign_out(Account account, bool disconnect = false);

enum class Revoked { done, later, not_confirmed };  // later: it is kept for another try
Revoked revoke(const Revocation& revocation, const Cancel& cancel);

// Tries again what earlier sign-outs of that account left; at most 15 s each, 45 s for brantel. Google's are
// tried before a new sign-in and never after one, which they would end.
SignOutSweep sweep_sign_outs(Account account, const std::function<void()>& begins, const Cancel& cancel);

// The end of the process: renewals that are under way get up to 5 s, revocations 2 s.
void finish_sign_in_work();

}  // namespace zelk::providers
