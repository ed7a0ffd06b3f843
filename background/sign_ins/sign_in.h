#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"

// Providers that people sign in to, in place of pasting a key.
namespace zelk::background {

// Whether this build can: some want to know who we are there. Also for the accounts that `zelk login` signs
// in to ("codex", "grok", "google"). Where it can't, the provider takes a key.
bool can_sign_in(std::string_view id);

// What the person needs: an address to open, and perhaps a code to type there.
struct SignInStep {
    std::string address, code;
};

// Takes as long as the person takes, at most some minutes. `show` is called on this thread, at most once;
// opening the address is up to it. Then the provider is connected, and the one that is used. The error's text
// is a sentence for people, in English; CannotSignIn: it takes a key.
Result<void> sign_in(std::string_view provider, const std::function<void(const SignInStep&)>& show,
                     const Cancel& cancel);

// Removes what a sign-in has left besides the connection and its key.
void forget_sign_in(std::string_view provider);

}  // namespace zelk::background
