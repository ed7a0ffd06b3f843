/*
 * Has a second process of the same program end process groups whose owner was killed. The owner
 * writes a line into that process's input for each group, "+1234" to guard it and "-1234" to let
 * go. run_orphan_guard keeps the leaders that are still guarded, and the end of its input tells it
 * that the owner is gone; it then gives them time, sends TERM and at last KILL.
 */
#include "base/process/orphans.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/process/child.h"
#include "base/process/pidfd.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

constexpr int kGraceMs = 1500;

struct Guard {
    std::mutex mutex;
    std::optional<Child> process;
    bool failed = false;  // it isn't tried again

    void tell(char what, pid_t leader) {
        std::lock_guard lock(mutex);
        if (!process && !failed && what == '+') {
            // With a session of its own and AtExit::leave it isn't ended along with us, since its
            // work begins when we are gone.
            auto started = Child::start({.argv = {"/proc/self/exe", std::string(kOrphanGuardForm)},
                                         .cwd = "/",
                                         .environment = std::vector<std::string>(),
                                         .in = Command::Stream::pipe,
                                         .out = Command::Stream::null,
                                         .err = Command::Stream::null,
                                         .new_session = true,
                                         .at_exit = AtExit::leave,
                                         .extra_fds = {}});
            if (started) {
                // Non-blocking from here on: a guard that doesn't read makes write fail instead of
                // holding up the caller and the mutex.
                process = *std::move(started);
                ::fcntl(process->in().get(), F_SETFL, O_NONBLOCK);
            }
        }
        if (!process || failed) {
            failed = true;
            return;
        }
        const std::string line = what + std::to_string(leader) + '\n';
        if (::write(process->in().get(), line.data(), line.size()) == static_cast<ssize_t>(line.size()))
            return;
        trace("process", "nobody guards against orphans any more: {}", errno);
        process->stop(std::chrono::milliseconds(0));  // it would end what it wasn't told to be over
        failed = true;
    }
};

Guard& guard() {
    static auto* const shared = new Guard;  // outlives all threads
    return *shared;
}

// A pidfd turns readable when its process has ended, so a poll that finds nothing means it still
// runs.
bool runs(const Fd& process) {
    pollfd ended{process.get(), POLLIN, 0};
    return process && ::poll(&ended, 1, 0) == 0;
}

}  // namespace

void guard_from_orphaning(pid_t group_leader) { guard().tell('+', group_leader); }
void unguard(pid_t group_leader) { guard().tell('-', group_leader); }

void run_orphan_guard() {
    ::signal(SIGPIPE, SIG_IGN);
    std::map<pid_t, Fd> leaders;  // by descriptor: a number that was given out anew is never signalled
    std::string text;
    char buffer[512];
    for (ssize_t got; (got = ::read(STDIN_FILENO, buffer, sizeof buffer)) != 0;) {
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) break;
        text.append(buffer, static_cast<size_t>(got));
        // A line may come in two reads: "+12" stays in text until "34" and the newline complete
        // it.
        for (size_t end; (end = text.find('\n')) != text.npos; text.erase(0, end + 1)) {
            pid_t pid = 0;
            std::from_chars(text.data() + 1, text.data() + end, pid);
            // The number is negated for kill later, where -1 would mean every process we may
            // signal and 0 our own group.
            if (text[0] == '+' && pid > 1) leaders[pid] = Fd(pidfd_open(pid, 0));
            if (text[0] == '-') leaders.erase(pid);
        }
    }
    // Who told us is gone, and with him the other end of their input: most have that as their end.
    for (const int signal : {0, SIGTERM, SIGKILL}) {
        // Shared by the leaders, so a round waits at most 1500 ms however many there are; the
        // first, with 0, only waits.
        const Deadline grace = Deadline::in_ms(kGraceMs);
        for (const auto& [pid, process] : leaders)
            if (signal && runs(process)) ::kill(-pid, signal);
        for (const auto& [pid, process] : leaders)
            if (process) (void)wait_for_fd(process.get(), POLLIN, grace, Cancel::never());
    }
    ::_exit(0);
}

}  // namespace zelk
