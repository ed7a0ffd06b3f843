#include "base/process/child.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>

#include "base/process/pidfd.h"
#include "base/sync/input_loop.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

using std::chrono::milliseconds;

constexpr std::string_view kBridgeVariables[] = {"ZELK_MCP_CALL_SOCKET=", "ZELK_MCP_CALL_TOKEN="};

// The entry comes from our own environment and is meant for us alone.
bool ours_alone(const char* entry) {
    for (std::string_view name : kBridgeVariables) {
        if (!std::string_view(entry).starts_with(name)) continue;
        for (char** own = environ; own && *own; ++own) {
            if (std::strcmp(*own, entry) == 0) return true;
        }
    }
    return false;
}

std::vector<char*> child_environment(const Command& command) {
    std::vector<char*> entries;
    auto add = [&](const char* entry) {
        if (!ours_alone(entry)) entries.push_back(const_cast<char*>(entry));
    };
    if (command.environment) {
        for (const std::string& entry : *command.environment) add(entry.c_str());
    } else {
        for (char** entry = environ; entry && *entry; ++entry) add(*entry);
    }
    entries.push_back(nullptr);
    return entries;
}

// Where the program is, as seen from the child's folder.
Result<std::string> find_program(const Command& command, const std::vector<char*>& environment) {
    const std::string& name = command.argv[0];
    if (name.empty()) return fail("FileNotFound");
    if (name.find('/') != std::string::npos) return name;
    std::string_view path = "/usr/local/bin:/usr/bin:/bin";
    for (const char* entry : environment) {
        if (entry && std::strncmp(entry, "PATH=", 5) == 0) {
            path = entry + 5;
            break;
        }
    }
    int error = ENOENT;
    for (size_t at = 0; at <= path.size();) {
        size_t end = std::min(path.find(':', at), path.size());
        std::string found(path.substr(at, end - at));
        at = end + 1;
        found += found.empty() ? "./" + name : "/" + name;
        // What runs nowhere in particular isn't looked for in the project that we were started in.
        if (found[0] != '/' && command.cwd.empty()) continue;
        std::string seen_from_here =
            found[0] == '/' || command.cwd.empty() ? found : command.cwd + "/" + found;
        struct stat status{};
        if (stat(seen_from_here.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
        if (access(seen_from_here.c_str(), X_OK) == 0) return found;
        error = EACCES;
    }
    return fail_errno(error);
}

struct SpawnSetup {
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    SpawnSetup() {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);
    }
    ~SpawnSetup() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
};

// One end for us, one for the child. The child's stands above all numbers that the child will use, so that
// putting one in its place closes no other.
Result<std::pair<Fd, Fd>> make_pipe(bool child_reads, int above) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return fail_errno(errno);
    Fd ours(ends[child_reads ? 1 : 0]), childs(ends[child_reads ? 0 : 1]);
    if (childs.get() <= above) {
        childs = Fd(fcntl(childs.get(), F_DUPFD_CLOEXEC, above + 1));
        if (!childs) return fail_errno(errno);
    }
    return std::pair(std::move(ours), std::move(childs));
}

// Writing to a child that has gone must be an error, not our end.
void ignore_broken_pipes() {
    static std::once_flag once;
    std::call_once(once, [] {
        struct sigaction action{};
        if (sigaction(SIGPIPE, nullptr, &action) == 0 && action.sa_handler == SIG_DFL)
            signal(SIGPIPE, SIG_IGN);
    });
}

// Its session or group, and all signals as a program expects them when it starts. Answers whether it leads a
// group.
bool set_attributes(const Command& command, posix_spawnattr_t& attributes) {
    const bool begins_session = command.new_session || !command.terminal.empty();
    short flags = POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK;
    if (begins_session) {
        flags |= POSIX_SPAWN_SETSID;
    } else if (!command.same_group) {
        flags |= POSIX_SPAWN_SETPGROUP;
        posix_spawnattr_setpgroup(&attributes, command.join_group);
    }
    posix_spawnattr_setflags(&attributes, flags);
    sigset_t signals;
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    return begins_session || (!command.same_group && !command.join_group);
}

// posix_spawn shares our memory until the exec: a big process starts children as fast as a small one.
Result<pid_t> spawn(const std::string& program, const SpawnSetup& setup, char* const* arguments,
                    char* const* environment) {
    // One that was written a moment ago: a child that another thread starts has our files open, too, until it
    // runs its own program. Nothing tells when.
    for (int tries = 0;; ++tries) {
        pid_t pid = -1;
        const int error =
            posix_spawn(&pid, program.c_str(), &setup.actions, &setup.attributes, arguments, environment);
        if (error == 0) return pid;
        if (error != ETXTBSY || tries == 200) return fail_errno(error);
        poll(nullptr, 0, 10);
    }
}

ChildEnd end_of(const siginfo_t& info) {
    if (info.si_code == CLD_EXITED) return {ChildEnd::Kind::exited, info.si_status};
    return {ChildEnd::Kind::signaled, info.si_status};
}

}  // namespace

void exit_like(const ChildEnd& end) {
    if (end.kind == ChildEnd::Kind::signaled) die_by_signal(end.value);
    _exit(end.kind == ChildEnd::Kind::exited ? end.value : 127);
}

Result<Child> Child::start(const Command& command) {
    if (command.argv.empty()) return fail("InvalidArgument");
    before_blocking(BlockingWork::process_spawn);
    std::vector<char*> environment = child_environment(command);
    std::string program = TRY(find_program(command, environment));
    std::vector<char*> arguments;
    for (const std::string& argument : command.argv) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);

    Child child;
    child.live_ = TRY(LiveChild::claim());

    SpawnSetup setup;
    int highest = 2;
    for (auto [ours, childs] : command.extra_fds) highest = std::max(highest, childs);
    std::vector<Fd> open;  // the child's ends
    auto place = [&](int fd, int number) { posix_spawn_file_actions_adddup2(&setup.actions, fd, number); };
    auto place_stream = [&](Command::Stream stream, int number, Fd& ours) -> Result<void> {
        switch (stream) {
            case Command::Stream::null:
                posix_spawn_file_actions_addopen(&setup.actions, number, "/dev/null",
                                                 number == 0 ? O_RDONLY : O_WRONLY, 0);
                break;
            case Command::Stream::pipe: {
                auto ends = TRY(make_pipe(number == 0, highest));
                ours = std::move(ends.first);
                place(ends.second.get(), number);
                open.push_back(std::move(ends.second));
                break;
            }
            case Command::Stream::inherit: break;
            case Command::Stream::as_stdout: place(1, number); break;
        }
        return {};
    };
    // First, while our own numbers still mean what they do here.
    std::vector<std::pair<int, int>> extra;
    for (auto [ours, childs] : command.extra_fds) {
        Fd copy(fcntl(ours, F_DUPFD_CLOEXEC, highest + 1));
        if (!copy) return fail_errno(errno);
        extra.emplace_back(copy.get(), childs);
        open.push_back(std::move(copy));
    }
    if (command.terminal.empty()) {
        TRY(place_stream(command.in, 0, child.in_));
        TRY(place_stream(command.out, 1, child.out_));
        TRY(place_stream(command.err, 2, child.err_));
    } else {
        // The first terminal that a new session's leader opens is the session's.
        posix_spawn_file_actions_addopen(&setup.actions, 0, command.terminal.c_str(), O_RDWR, 0);
        place(0, 1);
        place(0, 2);
    }
    for (auto [copy, childs] : extra) place(copy, childs);
    if (!command.cwd.empty()) posix_spawn_file_actions_addchdir_np(&setup.actions, command.cwd.c_str());
    if (child.in_) ignore_broken_pipes();

    child.leads_group_ = set_attributes(command, setup.attributes);
    child.pid_ = TRY(spawn(program, setup, arguments.data(), environment.data()));
    child.at_exit_ = command.at_exit.value_or(child.leads_group_ ? AtExit::kill_group : AtExit::kill_process);
    child.live_.started(child.pid_, child.at_exit_);
    child.pid_fd_ = Fd(pidfd_open(child.pid_, 0));
    if (!child.pid_fd_) {
        const int error = errno;
        child.signal_group(SIGKILL);
        child.reap();
        return fail_errno(error);
    }
    return child;
}

Child::Child(Child&&) noexcept = default;

Child& Child::operator=(Child&& other) noexcept {
    if (this != &other) {
        std::destroy_at(this);
        std::construct_at(this, std::move(other));
    }
    return *this;
}

Child::~Child() {
    if (!pid_fd_ || end_ || at_exit_ == AtExit::leave) return;
    if (at_exit_ == AtExit::signal_usr1) {
        // It has children in groups and sessions of their own that only it can reach.
        ::kill(pid_, SIGUSR1);
        (void)wait(Deadline::in(milliseconds(800)));
    }
    if (!end_) stop(milliseconds(0));
}

bool Child::signal_group(int signal) const {
    if (end_) return true;
    return ::kill(leads_group_ ? -pid_ : pid_, signal) == 0 || errno != EPERM;
}

// Waits without limit, which is short once the child has ended or was killed.
ChildEnd Child::reap() {
    siginfo_t info{};
    while (waitid(P_PID, pid_, &info, WEXITED | WNOWAIT) != 0 && errno == EINTR) {}
    live_.release();
    int result;
    while ((result = waitid(P_PID, pid_, &info, WEXITED)) != 0 && errno == EINTR) {}
    end_ = result == 0 ? end_of(info) : ChildEnd{ChildEnd::Kind::lost, 0};
    return *end_;
}

Result<ChildEnd> Child::wait(Deadline deadline, const Cancel& cancel) {
    if (end_) return *end_;
    before_blocking(BlockingWork::process_run);
    TRY(wait_for_fd(pid_fd_.get(), POLLIN, deadline, cancel));
    return reap();
}

ChildEnd Child::stop(milliseconds grace) {
    if (end_) return *end_;
    if (grace.count() > 0) {
        signal_group(SIGTERM);
        signal_group(SIGCONT);  // one that was stopped can't end
        (void)wait_for_fd(pid_fd_.get(), POLLIN, Deadline::in(grace), Cancel::never());
    }
    if (!signal_group(SIGKILL) && !wait_for_fd(pid_fd_.get(), POLLIN, Deadline::in_ms(0), Cancel::never())) {
        trace("process", "no right to stop process {}", pid_);
        live_.release();
        end_ = ChildEnd{ChildEnd::Kind::lost, 0};
        return *end_;
    }
    return reap();
}

namespace {

// So long those who hold the output of a command that has ended may say nothing, and so long they may speak.
constexpr milliseconds kQuiet{500}, kLeftBehind{2000};

// One run: both directions of its pipes, its limits, and the steps of ending it.
class Run {
public:
    Run(Child child, const RunLimits& limits, const Cancel& cancel, std::string_view input)
        : child_(std::move(child)), limits_(limits), cancel_(cancel), input_(input) {
        if (child_.in()) fcntl(child_.in().get(), F_SETFL, O_NONBLOCK);
        if (input_.empty()) child_.in().reset();
    }

    RunResult finish() {
        while (child_.out() || child_.err() || !ended_) {
            Deadline next = !stopping() ? limits_.deadline.or_earlier(over_at_)
                            : killed_   ? Deadline()
                                        : kill_at_;
            enum { in, out, err, end, cancelled };
            std::array<pollfd, 5> waits{{{child_.in().get(), POLLOUT, 0},
                                         {child_.out().get(), POLLIN, 0},
                                         {child_.err().get(), POLLIN, 0},
                                         {ended_ ? -1 : child_.pid_fd(), POLLIN, 0},
                                         {stopping() ? -1 : cancel_.fd(), POLLIN, 0}}};
            if (poll(waits.data(), waits.size(), next.poll_ms()) < 0) continue;  // only a signal can do that
            if (waits[in].revents) feed();
            if (waits[out].revents) read(child_.out(), result_.out, limits_.out_bytes, result_.out_cut);
            if (waits[err].revents) read(child_.err(), result_.err, limits_.err_bytes, result_.err_cut);
            if (waits[end].revents) {
                ended_ = true;
                at_latest_ = limits_.deadline.or_earlier(Deadline::in(kLeftBehind));
            }
            if (ended_ && (waits[out].revents || waits[err].revents || waits[end].revents))
                over_at_ = at_latest_.or_earlier(Deadline::in(kQuiet));
            if (!stopping() && over_at_.passed()) break;
            if (!stopping()) {
                if (cancel_.requested()) {
                    stop(RunResult::Stop::cancelled);
                } else if (limits_.deadline.passed()) {
                    stop(RunResult::Stop::timeout);
                } else if (limits_.stop_at_limit && (result_.out_cut || result_.err_cut)) {
                    stop(RunResult::Stop::output_limit);
                }
            }
            if (stopping() && !killed_ && kill_at_.passed()) {
                killed_ = true;
                if (!child_.signal_group(SIGKILL)) break;
            }
            // Who still holds the pipes has left the group and is not ours to wait for.
            if (killed_ && ended_) break;
        }
        drain(child_.out(), result_.out, limits_.out_bytes, result_.out_cut);
        drain(child_.err(), result_.err, limits_.err_bytes, result_.err_cut);
        result_.end = child_.stop(milliseconds(0));
        return std::move(result_);
    }

private:
    bool stopping() const { return result_.stop != RunResult::Stop::none; }

    void stop(RunResult::Stop reason) {
        result_.stop = reason;
        kill_at_ = Deadline::in(limits_.grace);
        if (limits_.grace.count() == 0) return;
        child_.signal_group(SIGTERM);
        child_.signal_group(SIGCONT);  // one that was stopped can't end
    }

    void feed() {
        ssize_t written = ::write(child_.in().get(), input_.data(), input_.size());
        if (written < 0 && (errno == EINTR || errno == EAGAIN)) return;
        if (written > 0) input_.remove_prefix(written);
        if (written < 0 || input_.empty()) child_.in().reset();
    }

    static void read(Fd& from, std::string& to, size_t limit, bool& cut) {
        char buffer[64 << 10];
        ssize_t got = ::read(from.get(), buffer, sizeof buffer);
        if (got < 0 && errno == EINTR) return;
        if (got <= 0) return from.reset();
        size_t kept = std::min<size_t>(got, limit - to.size());
        to.append(buffer, kept);
        if (kept < static_cast<size_t>(got)) cut = true;
    }

    // What was written before the end, and no more: someone may still be writing.
    static void drain(Fd& from, std::string& to, size_t limit, bool& cut) {
        pollfd wait{from.get(), POLLIN, 0};
        while (from && !cut && poll(&wait, 1, 0) > 0) read(from, to, limit, cut);
    }

    Child child_;
    const RunLimits& limits_;
    const Cancel& cancel_;
    std::string_view input_;
    RunResult result_;
    bool ended_ = false, killed_ = false;
    Deadline kill_at_, over_at_, at_latest_;
};

}  // namespace

Result<RunResult> run(Command command, const RunLimits& limits, const Cancel& cancel,
                      std::string_view input) {
    RunResult stopped{.end = {ChildEnd::Kind::signaled, SIGTERM}};  // before it began
    if (cancel.requested()) stopped.stop = RunResult::Stop::cancelled;
    if (limits.deadline.passed()) stopped.stop = RunResult::Stop::timeout;
    if (stopped.stop != RunResult::Stop::none) return stopped;
    if (!input.empty()) command.in = Command::Stream::pipe;
    return Run(TRY(Child::start(command)), limits, cancel, input).finish();
}

}  // namespace zelk
