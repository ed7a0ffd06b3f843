/*
 * Runs one shell command beneath a supervising process. Once signals and the subreaper role are
 * set up, a byte on standard error says that it is ready; an order and its script then arrive on
 * standard input, and the command starts with the environment this process was given. Supervision
 * feeds the script, watches for the command's end, a signal, the deadline or the parent's going,
 * and clears up what is left behind.
 */
#include "engine/cli/foreground_session.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>

#include "base/files/file.h"
#include "base/process/child.h"
#include "base/process/tree.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "engine/tools/shell/session_protocol.h"

namespace zelk::cli {
namespace {

using namespace tools::shell;

// For what the command left behind: to leave its session, and to be gone.
constexpr int64_t kToLeave = 100, kAfterEnd = 350;

// Ordered from mild to hard: ask() takes the larger of two stops and run() compares with >=, so a
// new value has to go in its place by strength.
enum class Stop { none, graceful, forced };

struct Limit {
    std::optional<int64_t> at;  // of the wall clock
    int64_t grace = kStandardGrace;
    Stop how = Stop::forced;
    Stop orphaned = Stop::forced;  // once our parent has gone
};

// Reads `deadline[:grace[:manner]]`. "none:500:gentle" gives no deadline, 500 ms of grace and a
// graceful stop for both cases, while "graceful" leaves that of an orphaned session forced. A
// fourth field, a grace of zero or less, or an unknown manner gives nullopt.
std::optional<Limit> read_limit(std::string_view text) {
    Limit limit;
    auto fields = split(text, ':');
    if (fields.size() > 3) return std::nullopt;
    if (fields[0] != "none" && !(limit.at = read_number<int64_t>(fields[0]))) return std::nullopt;
    if (fields.size() > 1) {
        auto grace = read_number<int64_t>(fields[1]);
        if (!grace || *grace <= 0) return std::nullopt;
        limit.grace = *grace;
    }
    if (fields.size() > 2) {
        if (fields[2] == "graceful")
            limit.how = Stop::graceful;
        else if (fields[2] == "gentle")
            limit.how = limit.orphaned = Stop::graceful;
        else if (fields[2] != "force")
            return std::nullopt;
    }
    return limit;
}

std::optional<std::string> read_exactly(uint64_t size) {
    std::string bytes;
    while (bytes.size() < size) {
        char buffer[16 << 10];
        ssize_t got = ::read(0, buffer, std::min<uint64_t>(size - bytes.size(), sizeof buffer));
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return std::nullopt;
        bytes.append(buffer, static_cast<size_t>(got));
    }
    return bytes;
}

// What we were given is meant for the command, though a child gets nothing that is ours alone.
std::vector<std::string> hand_over_environment() {
    std::vector<std::string> entries;
    for (char** entry = environ; *entry; ++entry) entries.emplace_back(*entry);
    clearenv();
    return entries;
}

class Supervision {
public:
    // `session`: the one that the command is in.
    Supervision(Child& child, pid_t session, std::string_view script, const Limit& limit, int signals)
        : child_(child),
          session_(session),
          script_(script),
          limit_(limit),
          signals_(signals),
          tree_(child.pid()),
          ending_(limit.grace) {
        // A script larger than the pipe's room would otherwise block feed(), and with it the watch
        // for signals and the deadline. With no script, closing the pipe at once shows the command
        // the end of its input.
        if (child_.in()) fcntl(child_.in().get(), F_SETFL, O_NONBLOCK);
        if (script_.empty()) child_.in().reset();
    }

    ChildEnd run() {
        for (bool ended = false; !ended;) {
            enum { end, signal, parent, script };
            // poll() skips a negative descriptor. Standard input is dropped once the stop is as
            // strong as limit_.orphaned, since a closed one stays ready and would wake the loop
            // without pause.
            pollfd waits[]{{child_.pid_fd(), POLLIN, 0},
                           {signals_, POLLIN, 0},
                           {stop_ >= limit_.orphaned ? -1 : 0, POLLIN, 0},
                           {child_.in().get(), POLLOUT, 0}};
            if (poll(waits, std::size(waits), wait_ms()) < 0) continue;
            ended = waits[end].revents != 0;
            if (waits[signal].revents) take_signals();
            // Nothing is to come from there: our parent has gone.
            if (waits[parent].revents) ask(limit_.orphaned);
            if (waits[script].revents) feed();
            if (stop_ == Stop::none && limit_.at && wall_ms() >= *limit_.at) ask(limit_.how);
            if (stop_ != Stop::none) end_tree();
        }
        // The command itself is reaped first, so that waitpid() below speaks of leftovers: as
        // subreaper this process inherits orphaned descendants, and 0 means that one still runs.
        ChildEnd end = *child_.wait();
        // Most commands leave nothing behind.
        if (waitpid(-1, nullptr, WNOHANG) == 0 || errno != ECHILD) end_leftovers();
        return end;
    }

private:
    // The first request sets the time from which the grace runs. A stronger one later raises the
    // stop but keeps that time, and a weaker one changes nothing.
    void ask(Stop stop) {
        if (stop_ == Stop::none) asked_at_ = monotonic_ms();
        stop_ = std::max(stop_, stop);
    }

    // A deadline ten hours off is cut to 3'600'000 ms and worked out afresh on the next turn; one
    // already passed becomes 1 ms, since a negative number would wait without end.
    int wait_ms() const {
        int64_t wait = -1;
        if (stop_ == Stop::none && limit_.at) wait = *limit_.at - wall_ms();
        if (stop_ == Stop::graceful) wait = asked_at_ + limit_.grace - monotonic_ms();
        return limit_.at || stop_ == Stop::graceful
                   ? static_cast<int>(std::clamp<int64_t>(wait, 1, 3'600'000))
                   : -1;
    }

    // The descriptor doesn't block, so the loop ends when nothing is left. SIGCHLD is read and
    // dropped, as its use is to wake a poll.
    void take_signals() {
        signalfd_siginfo info;
        while (::read(signals_, &info, sizeof info) == sizeof info) {
            if (info.ssi_signo == SIGTERM) ask(Stop::graceful);
            if (info.ssi_signo == SIGUSR1) ask(Stop::forced);
        }
    }

    void feed() {
        ssize_t written = ::write(child_.in().get(), script_.data(), script_.size());
        if (written < 0 && (errno == EINTR || errno == EAGAIN)) return;
        if (written > 0) script_.remove_prefix(static_cast<size_t>(written));
        if (written < 0 || script_.empty()) child_.in().reset();
    }

    void end_tree() {
        (void)tree_.look_and_reap();
        // Shells that people type into don't listen to TERM, but end with their terminal.
        if (session_ != getsid(0) && !std::exchange(hung_up_, true)) tree_.signal(SIGHUP, getpgrp());
        ending_.step(tree_, stop_ == Stop::forced, monotonic_ms(), getpgrp());
    }

    // The command is over. What it left in its session goes too; when it was stopped, all that it started.
    void end_leftovers() {
        // Without a stop, leftovers have 100 ms to leave the session, are killed in it from then
        // on, and are given up after 350 ms. With a graceful stop asked for at 1000, a grace of
        // 2000 and a command over at 1500, SIGKILL starts at 3000 and the loop gives up at about
        // 3350.
        const int64_t began = monotonic_ms();
        for (int64_t now = began;; now = monotonic_ms()) {
            take_signals();
            (void)tree_.look_and_reap();
            if (stop_ == Stop::none) {
                if (!has_session_members() || now - began >= kAfterEnd) return;
                // A service may be on its way into a session of its own: `setsid server &` returns at once.
                if (now - began >= kToLeave) tree_.kill_in_session(session_);
            } else {
                if (!tree_.alive()) return;
                const int64_t over = asked_at_ + limit_.grace;
                if (stop_ == Stop::forced || now >= over) tree_.signal(SIGKILL);
                if (now >= std::max(over, began) + kAfterEnd) return;
            }
            // A child's end wakes us; that of another's child doesn't.
            pollfd wait{signals_, POLLIN, 0};
            poll(&wait, 1, 5);
        }
    }

    bool has_session_members() const {
        return std::ranges::any_of(tree_.descendants(), [&](pid_t pid) { return getsid(pid) == session_; });
    }

    Child& child_;
    pid_t session_;
    std::string_view script_;
    const Limit& limit_;
    int signals_;
    ProcessTree tree_;
    TreeEnding ending_;
    Stop stop_ = Stop::none;
    int64_t asked_at_ = 0;
    bool hung_up_ = false;
};

// The other side of our standard output, for a child's own streams.
std::string terminal_path() {
    char path[64]{};
    return ttyname_r(1, path, sizeof path) == 0 ? path : std::string();
}

// Nobody else can read it, and it is gone with the last who has it open.
Fd as_file(std::string_view script) {
    // The offset is shared with whoever inherits the descriptor, so without lseek() the reader
    // would start at the end of the script.
    Fd file(memfd_create("script", MFD_CLOEXEC));
    if (file && (!write_all(file.get(), script) || lseek(file.get(), 0, SEEK_SET) != 0)) file.reset();
    return file;
}

[[noreturn]] void not_run(std::string_view token, std::string_view error) {
    std::string text = std::string(kFailureMark) + std::string(token) + ":" + std::string(error) + "\n";
    (void)write_all(2, text);
    _exit(kNotRun);
}

}  // namespace

void run_foreground_session(std::vector<std::string> words) {
    auto limit = words.size() < 2 ? std::nullopt : read_limit(words[0]);
    if (!limit) _exit(1);
    if (getsid(0) != getpid() && setsid() < 0) _exit(1);
    signal(SIGPIPE, SIG_IGN);
    // Were SIGCHLD inherited as ignored, the kernel would reap children itself and their exit
    // status would be lost.
    signal(SIGCHLD, SIG_DFL);
    sigset_t set;
    sigemptyset(&set);
    for (int number : {SIGTERM, SIGUSR1, SIGCHLD}) sigaddset(&set, number);
    // Blocked before the ready byte goes out, so a signal sent right after it waits in the
    // descriptor instead of killing this process.
    sigprocmask(SIG_BLOCK, &set, nullptr);
    Fd signals(signalfd(-1, &set, SFD_CLOEXEC | SFD_NONBLOCK));
    if (!signals || prctl(PR_SET_CHILD_SUBREAPER, 1) != 0 || !write_all(2, {&kReady, 1})) _exit(1);

    // The token comes first, then the kind, and the order tells the script's size. Until the token
    // is known a failure just exits; from there on not_run() reports it.
    auto order = read_exactly(kOrderSize);
    const char kind = order ? (*order)[kTokenSize] : '\0';
    if (kind != kOrderKind && kind != kTerminalOrder) _exit(1);
    std::string_view token = std::string_view(*order).substr(0, kTokenSize);
    auto script = read_exactly(script_size(*order));
    if (!script) not_run(token, "InvalidForegroundSessionRelease");

    words.erase(words.begin());
    Command command{.argv = std::move(words),
                    .environment = hand_over_environment(),
                    .in = Command::Stream::pipe,
                    .out = Command::Stream::inherit,
                    .err = Command::Stream::inherit};
    Fd file;
    if (kind == kTerminalOrder) {
        command.terminal = terminal_path();
        file = as_file(*script);
        if (command.terminal.empty() || !file) not_run(token, "PtyUnavailable");
        if (!script->empty()) command.extra_fds = {{file.get(), kScriptFile}};
        script->clear();
    }
    auto child = Child::start(command);
    if (!child) not_run(token, child.error().name);
    file.reset();
    // On a terminal the child leads a session of its own. Otherwise it shares ours, and end_tree()
    // then leaves out the SIGHUP.
    const pid_t session = kind == kTerminalOrder ? child->pid() : getsid(0);
    ChildEnd end = Supervision(*child, session, *script, *limit, signals.get()).run();
    prctl(PR_SET_DUMPABLE, 0);  // the command's core file is enough
    exit_like(end);
}

}  // namespace zelk::cli
