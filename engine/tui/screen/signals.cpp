#include "engine/tui/screen/signals.h"

#include <signal.h>
#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <iterator>

#include "engine/tui/screen/taken_terminal.h"

namespace zelk::tui {
namespace {

std::atomic<int> events_end{-1};  // of the pipe
std::atomic<bool> has_gone_on{false}, has_new_size{false};

void on_event(int signal) {
    int code = errno;
    (signal == SIGCONT ? has_gone_on : has_new_size) = true;
    (void)!::write(events_end, "", 1);
    errno = code;
}

// Who asks the process to end wakes the loop as well, which goes the usual way out. Where it doesn't, the
// process ends all the same. A closing window often asks twice: that means no more than once.
constexpr int kEndSignals[] = {SIGHUP, SIGINT, SIGTERM, SIGALRM};
struct sigaction before_end[std::size(kEndSignals)];
std::atomic<int> end_signal{0};

void set_alarm(itimerval when) { ::setitimer(ITIMER_REAL, &when, nullptr); }

void stop_hearing_end() {
    set_alarm({});
    if (end_signal) return;  // the rest of the way out isn't cut short by the next one
    for (size_t i = 0; i < std::size(kEndSignals); ++i) ::sigaction(kEndSignals[i], &before_end[i], nullptr);
}

void on_end(int signal) {
    int code = errno, asked = 0;
    if (end_signal.compare_exchange_strong(asked, signal)) {
        set_alarm({.it_interval = {}, .it_value = {.tv_sec = 1, .tv_usec = 500'000}});
        (void)!::write(events_end, "", 1);
    } else if (signal == SIGALRM) {
        TakenTerminal::release();
        for (size_t i = 0; i < std::size(kEndSignals); ++i)
            if (kEndSignals[i] == asked) ::sigaction(asked, &before_end[i], nullptr);
        ::raise(asked);  // comes when this handler returns, and finds whoever was there before us
    }
    errno = code;
}

void hear_end() {
    end_signal = 0;
    for (size_t i = 0; i < std::size(kEndSignals); ++i) {
        ::sigaction(kEndSignals[i], nullptr, &before_end[i]);
        if (before_end[i].sa_handler == SIG_IGN) continue;  // as nohup wants it
        struct sigaction action{};
        action.sa_handler = on_end;
        action.sa_flags = SA_RESTART | SA_ONSTACK;
        ::sigaction(kEndSignals[i], &action, nullptr);
    }
}

void hear(int signal) {
    struct sigaction action{};
    action.sa_handler = on_event;
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    ::sigaction(signal, &action, nullptr);
}

}  // namespace

void hear_signals(int pipe) {
    events_end = pipe;
    hear(SIGWINCH);
    hear(SIGCONT);
    hear_end();
}

void stop_hearing_signals() {
    if (events_end.exchange(-1) < 0) return;
    ::signal(SIGWINCH, SIG_DFL);
    ::signal(SIGCONT, SIG_DFL);
    stop_hearing_end();
}

void stop_job() {
    ::signal(SIGCONT, SIG_DFL);
    ::kill(0, SIGTSTP);  // the whole job, as the terminal itself would
    hear(SIGCONT);
}

bool size_changed() { return has_new_size.exchange(false); }
bool went_on() { return has_gone_on.exchange(false); }
int asked_to_end() { return end_signal; }

}  // namespace zelk::tui
