#include "engine/cli/interrupt.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/process/live_children.h"
#include "base/trace/trace.h"

namespace zelk::cli {
namespace {

constexpr int kSignals[] = {SIGINT, SIGTERM, SIGHUP};
// `timeout` signals its child and then the whole group, and programs between us and a terminal pass on what
// we have already: that is one wish. A person takes longer to insist.
constexpr int64_t kSameWishMs = 200;

// For the handler, which may do no more than write a byte.
constinit std::atomic<int> wake_fd{-1};
constinit struct sigaction before[std::size(kSignals)]{};

void on_signal(int signal) {
    int saved = errno;
    char byte = static_cast<char>(signal);
    (void)!::write(wake_fd, &byte, 1);
    errno = saved;
}

}  // namespace

Result<std::unique_ptr<InterruptGuard>> InterruptGuard::install(int64_t patience_ms) {
    if (wake_fd >= 0) return fail("HeadlessInterruptBusy");
    std::unique_ptr<InterruptGuard> guard(new InterruptGuard(patience_ms));
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return fail_errno(errno);
    guard->woken_ = Fd(ends[0]);
    guard->wake_ = Fd(ends[1]);
    guard->thread_ = TRY(Thread::start("interrupts", [raw = guard.get()] { raw->wait_for_signals(); }));
    wake_fd = ends[1];
    for (size_t i = 0; i < std::size(kSignals); ++i) {
        sigaction(kSignals[i], nullptr, &before[i]);
        if (before[i].sa_handler == SIG_IGN) continue;  // as nohup wants it
        struct sigaction action{};
        action.sa_handler = on_signal;
        action.sa_flags = SA_RESTART;
        sigaction(kSignals[i], &action, nullptr);
    }
    return guard;
}

InterruptGuard::~InterruptGuard() {
    if (wake_fd.exchange(-1) >= 0)
        for (size_t i = 0; i < std::size(kSignals); ++i) sigaction(kSignals[i], &before[i], nullptr);
    char done = 0;
    (void)!::write(wake_.get(), &done, 1);
}

void InterruptGuard::wait_for_signals() {
    char byte = 0;
    if (::read(woken_.get(), &byte, 1) != 1 || byte == 0) return;
    signal_ = byte;
    trace("core", "signal {}", static_cast<int>(byte));
    const int64_t came_ms = monotonic_ms();
    cancel_.request();
    pollfd next{woken_.get(), POLLIN, 0};
    for (;;) {
        const int64_t left_ms = std::max(came_ms + patience_ms_, given_ms_.load()) - monotonic_ms();
        if (left_ms <= 0) break;
        if (::poll(&next, 1, static_cast<int>(left_ms)) != 1) continue;
        if (::read(woken_.get(), &byte, 1) == 1 && byte == 0) return;
        if (monotonic_ms() - came_ms > kSameWishMs) break;
    }
    end_interrupted();
}

void InterruptGuard::end_interrupted() const {
    end_live_children();
    stop_trace();
    die_by_signal(signal_);
}

}  // namespace zelk::cli
