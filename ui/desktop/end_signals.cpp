/*
 * Turns SIGTERM, SIGHUP and SIGINT into an ordinary call from the event loop. The handler only
 * writes one byte to a pipe; a socket notifier sees it and runs `ends` outside the signal's
 * context. The atomic `told` joins the two sides, and the first signal takes it, so that a later
 * one kills the live children and dies at once.
 */
#include "ui/desktop/end_signals.h"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <QSocketNotifier>
#include <atomic>

#include "base/files/fd.h"
#include "base/process/live_children.h"

namespace zelk::ui {
namespace {

constexpr int kSignals[] = {SIGTERM, SIGHUP, SIGINT};

std::atomic<int> told = -1;  // the pipe's end that the handler writes to; -1: it has, or nobody listens

void on_signal(int signal) {
    // The exchange lets one signal alone have the pipe. If the write fails, even the first goes on
    // to the end below.
    const int to = told.exchange(-1);
    if (to >= 0 && ::write(to, "", 1) == 1) return;
    kill_live_children();
    die_by_signal(signal);
}

struct EndSignals {
    Fd in, out;
    std::unique_ptr<QSocketNotifier> notifier;
    struct sigaction before[std::size(kSignals)] = {};

    ~EndSignals() {
        // The old handlers come back before the pipe closes, which happens when the members go
        // after this body.
        for (size_t i = 0; i < std::size(kSignals); ++i) ::sigaction(kSignals[i], &before[i], nullptr);
        told = -1;
    }
};

}  // namespace

std::shared_ptr<void> on_end_signals(std::function<void()> ends) {
    int ends_of_pipe[2];
    if (::pipe2(ends_of_pipe, O_CLOEXEC | O_NONBLOCK) != 0) return {};
    auto signals = std::make_shared<EndSignals>();
    signals->in = Fd(ends_of_pipe[0]), signals->out = Fd(ends_of_pipe[1]);
    signals->notifier = std::make_unique<QSocketNotifier>(signals->in.get(), QSocketNotifier::Read);
    QObject::connect(signals->notifier.get(), &QSocketNotifier::activated,
                     [ends = std::move(ends), notifier = signals->notifier.get()] {
                         // The byte is not read, so the notifier would fire again and again.
                         notifier->setEnabled(false);
                         ends();
                     });
    // Set before the handlers are: one that found -1 would end the process.
    told = signals->out.get();
    struct sigaction action{};
    action.sa_handler = on_signal;
    for (size_t i = 0; i < std::size(kSignals); ++i) {
        ::sigaction(kSignals[i], nullptr, &signals->before[i]);
        // What whoever started us ignores, as under nohup, stays ignored.
        if (signals->before[i].sa_handler != SIG_IGN) ::sigaction(kSignals[i], &action, nullptr);
    }
    return signals;
}

}  // namespace zelk::ui
