/*
 * Turns SIGINT into a flag and a count on an eventfd. The loop watches that descriptor, so the
 * signal ends its wait, and shown() then answers the flag.
 */
#include "engine/tui/app/impatience.h"

#include <sys/eventfd.h>

#include <atomic>
#include <cerrno>
#include <csignal>

namespace zelk::tui {
namespace {

std::atomic<int> told{-1};
std::atomic<bool> impatient{false};

void on_interrupt(int) {
    // The code that was interrupted may be about to read its errno.
    const int code = errno;
    impatient = true;
    (void)::eventfd_write(told, 1);
    errno = code;
}

}  // namespace

Impatience::Impatience(Loop& loop) : told_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)), woken_(loop) {}

Impatience::~Impatience() {
    if (told == told_.get()) told = -1;
}

void Impatience::listen() {
    told = told_.get();
    woken_.watch(told_.get());
    struct sigaction before{}, action{};
    ::sigaction(SIGINT, nullptr, &before);
    // A SIGINT that is ignored already stays so, and shown() then stays false.
    if (before.sa_handler == SIG_IGN) return;
    action.sa_handler = on_interrupt;
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    ::sigaction(SIGINT, &action, nullptr);
}

bool Impatience::shown() const { return impatient; }

}  // namespace zelk::tui
