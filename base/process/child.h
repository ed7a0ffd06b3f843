#pragma once
#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/fd.h"
#include "base/process/live_children.h"
#include "base/sync/cancel.h"

namespace zelk {

// What to start: an argument list, never a line for a shell. The program is looked up in the child's PATH
// when its name has no slash.
struct Command {
    std::vector<std::string> argv;
    std::string cwd;  // empty: ours
    // "NAME=value"; none: a copy of ours. Ours may hold a way back into a running agent's tools, for the
    // shell command that started us: that is never passed on.
    std::optional<std::vector<std::string>> environment;
    enum class Stream { null, pipe, inherit, as_stdout };
    Stream in = Stream::null, out = Stream::pipe, err = Stream::pipe;
    bool new_session = false;       // else a process group of its own
    bool same_group = false;        // stay in ours (rarely right)
    pid_t join_group = 0;           // of an unreaped child: a later part of its pipeline
    std::optional<AtExit> at_exit;  // none: ended with its group, or alone where that isn't its own
    std::vector<std::pair<int, int>> extra_fds;  // ours, and the number that the child finds it under
    // A terminal's path: its three streams, which also hears Ctrl-C and is told when the terminal goes. The
    // child leads a session of its own.
    std::string terminal{};
};

struct ChildEnd {
    // `lost`: it has other rights than we (as under sudo), could not be stopped and runs on.
    enum class Kind { exited, signaled, lost } kind{};
    int value{};  // exit status or signal
    bool ok() const { return kind == Kind::exited && value == 0; }
};

// Ends this process as the child ended: by the same status or the same signal.
[[noreturn]] void exit_like(const ChildEnd& end);

// A running child in a group of its own. Destroyed while it runs, it is killed with its group and reaped,
// unless it was started to outlive us.
class Child {
public:
    // Errors: FileNotFound, AccessDenied and other errors of exec, TooManyChildren (512 run), Cancelled (this
    // process is ending).
    static Result<Child> start(const Command& command);
    Child(Child&&) noexcept;
    Child& operator=(Child&&) noexcept;
    ~Child();

    pid_t pid() const { return pid_; }
    Fd& in() { return in_; }
    Fd& out() { return out_; }
    Fd& err() { return err_; }
    int pid_fd() const { return pid_fd_.get(); }  // readable once it ended

    // To the group, or to the child alone where the group isn't its own; nothing once it is reaped. False
    // when we have no right to.
    bool signal_group(int signal) const;
    Result<ChildEnd> wait(Deadline deadline = {}, const Cancel& cancel = Cancel::never());
    // TERM (and CONT) to the group, KILL after the grace; reaped on return.
    ChildEnd stop(std::chrono::milliseconds grace);
    std::optional<ChildEnd> ended() const { return end_; }

private:
    Child() = default;
    ChildEnd reap();
    pid_t pid_ = -1;
    bool leads_group_ = false;
    AtExit at_exit_{};
    Fd in_, out_, err_, pid_fd_;
    std::optional<ChildEnd> end_;
    LiveChild live_;
};

struct RunLimits {
    Deadline deadline;
    size_t out_bytes = 1 << 20, err_bytes = 64 << 10;
    bool stop_at_limit = false;            // else what is over the limit is read and dropped
    std::chrono::milliseconds grace{800};  // between TERM and KILL; 0: KILL at once
};
struct RunResult {
    ChildEnd end;
    std::string out, err;
    bool out_cut{}, err_cut{};
    enum class Stop { none, cancelled, timeout, output_limit } stop{};  // why we ended it: the first reason
};

// Runs the command until it ended and its output is closed, feeding `input` meanwhile. Where others still
// hold its output, it is over once they were quiet for half a second, or after two; what is left in its group
// is killed then. An error only when it could not start.
Result<RunResult> run(Command command, const RunLimits& limits, const Cancel& cancel = Cancel::never(),
                      std::string_view input = {});

}  // namespace zelk
