#pragma once
#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/fd.h"
#include "base/sync/cancel.h"

namespace zelk {

// What to start: an argument list, never a line for a shell. The program is looked up in the child's PATH
// when its name has no slash.
struct Command {
    std::vector<std::string> argv;
    std::string cwd;                                      // empty: ours
    std::optional<std::vector<std::string>> environment;  // "NAME=value"; none: a copy of ours
    enum class Stream { null, pipe, inherit, as_stdout };
    Stream in = Stream::null, out = Stream::pipe, err = Stream::pipe;
    bool new_session = false;                    // else a process group of its own
    bool same_group = false;                     // stay in ours (rarely right)
    std::vector<std::pair<int, int>> extra_fds;  // ours, and the number that the child finds it under
};

struct ChildEnd {
    enum class Kind { exited, signaled } kind{};
    int value{};  // exit status or signal
    bool ok() const { return kind == Kind::exited && value == 0; }
};

// A running child in a group of its own. Destroyed while it runs, it is killed with its group and reaped.
class Child {
public:
    static Result<Child> start(const Command& command);
    Child(Child&&) noexcept;
    Child& operator=(Child&&) noexcept;
    ~Child();

    pid_t pid() const { return pid_; }
    Fd& in() { return in_; }
    Fd& out() { return out_; }
    Fd& err() { return err_; }
    int pid_fd() const { return pid_fd_.get(); }  // readable once it ended

    void signal_group(int signal) const;  // nothing once it is reaped
    Result<ChildEnd> wait(Deadline deadline = {}, const Cancel& cancel = Cancel::never());
    // TERM (and CONT) to the group, KILL after the grace; reaped on return.
    ChildEnd stop(std::chrono::milliseconds grace);
    std::optional<ChildEnd> ended() const { return end_; }

private:
    Child() = default;
    pid_t pid_ = -1;
    Fd in_, out_, err_, pid_fd_;
    std::optional<ChildEnd> end_;
};

struct RunLimits {
    Deadline deadline;
    size_t out_bytes = 1 << 20, err_bytes = 64 << 10;
    bool stop_at_limit = false;  // else what is over the limit is read and dropped
    std::chrono::milliseconds grace{800};
};
struct RunResult {
    ChildEnd end;
    std::string out, err;
    bool out_cut{}, err_cut{};
    enum class Stop { none, cancelled, timeout, output_limit } stop{};  // why we ended it: the first reason
};

// Runs the command to its end, feeding `input` while its output is read. An error only when it could not
// start.
Result<RunResult> run(Command command, const RunLimits& limits, const Cancel& cancel = Cancel::never(),
                      std::string_view input = {});

}  // namespace zelk
