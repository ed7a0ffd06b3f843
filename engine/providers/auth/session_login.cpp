/*
 * Decides whether a session accepts a login that differs from its last one, by a count of the
 * choices made in this process.
 */
#include "engine/providers/auth/session_login.h"

#include <atomic>
#include <utility>

#include "engine/providers/auth/probe.h"

namespace zelk::providers {
namespace {

constinit std::atomic<unsigned> login_choices = 0;

}  // namespace

bool SessionLogin::take(const ResolvedCredential& next) {
    const unsigned before = std::exchange(choices_, login_choices);
    // A choice made since the last call lets even another account through.
    const bool counts = !known_ || before != choices_ || compare_login(*known_, next) != SameLogin::other;
    known_ = next;
    // The login is remembered even when the answer is false, so the next call with it returns
    // true.
    known_->token = {};
    return counts;
}

void note_login_choice() { ++login_choices; }

}  // namespace zelk::providers
