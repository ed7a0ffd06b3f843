#include "engine/tools/remote/stop_signals.h"

#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

namespace zelk::tools::remote {

StopSignals::StopSignals() {
    sigset_t set;
    sigemptyset(&set);
    for (const int number : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction now{};
        if (number == SIGTERM) ::signal(number, SIG_DFL);
        if (::sigaction(number, nullptr, &now) == 0 && now.sa_handler == SIG_IGN) continue;
        sigaddset(&set, number);
    }
    ::pthread_sigmask(SIG_BLOCK, &set, nullptr);
    signals_ = Fd(::signalfd(-1, &set, SFD_CLOEXEC | SFD_NONBLOCK));
    auto thread = Thread::start("stop", [this] {
        while (wait_for_fd(signals_.get(), POLLIN, {}, over_)) {
            signalfd_siginfo info{};
            if (::read(signals_.get(), &info, sizeof info) != sizeof info) continue;
            int none = 0;
            first_.compare_exchange_strong(none, static_cast<int>(info.ssi_signo));
            stop_.request();
        }
    });
    if (thread) thread_ = *std::move(thread);
}

StopSignals::~StopSignals() {
    over_.request();
    thread_.join();
}

int StopSignals::status() const { return 128 + (first_ ? first_.load() : SIGTERM); }

}  // namespace zelk::tools::remote
