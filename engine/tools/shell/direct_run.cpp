/*
 * Runs an approved plan of programs without a shell. run_plan() cuts the stages into pipelines,
 * and for each one commands_of() compares the present files and repositories with the plan before
 * start_all() connects the programs with pipes. run_pipeline() then passes on their output, stops
 * them on a cancel or at the deadline, and collects how they ended. The programs of a pipeline
 * share one process group, led by the first, so that one signal reaches them together. One
 * deadline holds for the whole plan, not for each pipeline.
 */
#include "engine/tools/shell/direct_run.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/run.h"

namespace zelk::tools::shell {
namespace {

// Counted over the whole plan, not for each pipeline: two pipelines of five stages are refused.
constexpr size_t kMostStages = 8;

using Stages = std::span<const policy::DirectPlan::Stage>;

constexpr std::string_view kChanged =
    "zelk did not run this command: what it would show or start here changed after it was approved. "
    "Request it again to ask for approval.\n";
constexpr std::string_view kNoRepository =
    "fatal: not a git repository (or any of the parent directories): .git\n";  // in git's own words

// The repository may have changed since the plan was judged, by another call of the same step.
Result<Command> git_command(const policy::DirectPlan& plan, const policy::DirectPlan::Stage& stage,
                            const std::string& cwd, const Cancel& cancel) {
    auto known = TRY(git::know_repository(cwd, cancel));
    const std::string& tree = known.repository.work_tree;
    auto is_planned = [&](const std::string& path) { return contains(plan.shows, path); };
    // The same repository as planned passes without a look at plan.shows. Otherwise its work tree,
    // if it has one, must be listed there, and so must its git folder when the repository isn't
    // its own.
    const bool is_same = known.is_own && !known.is_moved && tree == plan.repository;
    if (!is_same &&
        ((!tree.empty() && !is_planned(tree)) || (!known.is_own && !is_planned(known.repository.git_dir))))
        return fail("UnsafeGit");
    if (!stage.fetches) return git::closed_git(cwd, stage.argv, cancel);
    // Asked only of stages that fetch; the others have already returned with a closed git.
    if (known.fetch_is_unsafe) return fail("UnsafeGit");
    return git::fetching_git(cwd, stage.argv);
}

// Another call of the same step may have put a link there.
bool leads_elsewhere(const policy::DirectPlan::Read& read, const std::string& cwd) {
    // A relative path is taken from the command's folder. One that can't be resolved now doesn't
    // count as leading elsewhere, so the program itself meets the missing file.
    const auto now = real_path(read.written.starts_with('/') ? read.written : join_path(cwd, read.written));
    return now && *now != read.real;
}

Result<std::vector<Command>> commands_of(const policy::DirectPlan& plan, Stages stages,
                                         const std::string& cwd, const config::AgentIdentity& identity,
                                         const Cancel& cancel) {
    std::vector<Command> commands;
    // All reads of the plan are looked at before each pipeline, so a link that an earlier pipeline
    // put there is noticed too.
    if (std::ranges::any_of(plan.reads, [&](const auto& read) { return leads_elsewhere(read, cwd); }))
        return fail("PathChanged");
    for (const auto& stage : stages) {
        Command& command = commands.emplace_back(Command{.argv = stage.argv, .cwd = cwd});
        // This replaces the whole command, with its argv and folder. An environment that
        // git_command() set is kept below; without one, the program starts from the three plain
        // variables.
        if (stage.git) command = TRY(git_command(plan, stage, cwd, cancel));
        command.environment = config::agent_environment(
            identity, command.environment.value_or(Texts{"PATH=/usr/bin:/bin", "LC_ALL=C", "LANG=C"}));
    }
    return commands;
}

Result<std::vector<Child>> start_all(std::vector<Command> commands) {
    std::vector<Child> children;
    Fd input;  // the end of the last one's output
    for (Command& command : commands) {
        const bool last = &command == &commands.back();
        // The first child leads the group and the later ones join it; run_pipeline() signals the
        // group by the first one's number.
        if (!children.empty()) command.join_group = children[0].pid();
        if (input) {
            command.in = Command::Stream::inherit;
            // The read end of the previous pipe becomes descriptor 0 of this program.
            command.extra_fds.emplace_back(input.get(), 0);
        }
        // Both end with this round, after the child has started. If we kept the write end open,
        // the next program would never see the end of its input.
        Fd next, output;
        if (!last) {
            int ends[2];
            // Close-on-exec keeps these ends out of programs that aren't given them. A stray copy
            // of a write end would also hold the stream open.
            if (pipe2(ends, O_CLOEXEC) != 0) return fail_errno(errno);
            next = Fd(ends[0]);
            output = Fd(ends[1]);
            command.out = Command::Stream::inherit;
            command.extra_fds.emplace_back(output.get(), 1);
        }
        auto child = Child::start(command);
        if (!child)
            return child.error() == "FileNotFound" ? fail("DirectExecutableUnavailable")
                                                   : std::unexpected(child.error());
        children.push_back(*std::move(child));
        input = std::move(next);
    }
    return children;
}

// Serves the streams until they are closed, then waits for the programs. A stop goes in two steps:
// SIGTERM to the group, and SIGKILL once the grace is over if a stream is still open.
Result<CommandEnd> run_pipeline(std::vector<Command> commands, Deadline deadline, const CommandLimits& limits,
                                const CommandHooks& hooks) {
    auto children = TRY(start_all(std::move(commands)));
    if (hooks.started) hooks.started(children[0].pid());

    CommandEnd result;
    Deadline kill_at;
    bool killed = false;
    std::vector<char> buffer(64 << 10);
    // An interrupted read leaves the stream open for the next round. The end of the stream and any
    // other error close it, which is what ends the loop.
    auto read = [&](Fd& from, bool to_stderr) {
        ssize_t got = ::read(from.get(), buffer.data(), buffer.size());
        if (got < 0 && errno == EINTR) return;
        if (got <= 0) return from.reset();
        hooks.output(to_stderr, {buffer.data(), static_cast<size_t>(got)});
    };
    // These programs start no others: when their streams are closed, they have ended or are about to.
    for (bool open = true; open;) {
        const bool stopping = result.cancelled || result.timed_out;
        // Only the last program's output comes to us, as the others write into the next one's
        // input. Once stopping, the cancel is replaced by -1, which poll() skips; a descriptor
        // that stays readable would wake the loop again and again.
        std::vector<pollfd> waits{{children.back().out().get(), POLLIN, 0},
                                  {stopping ? -1 : limits.cancel.fd(), POLLIN, 0}};
        for (Child& child : children) waits.push_back({child.err().get(), POLLIN, 0});
        // Sleeps until the command's deadline, then until the end of the grace, and after SIGKILL
        // for as long as it takes the streams to close.
        Deadline next = !stopping ? deadline : killed ? Deadline() : kill_at;
        if (poll(waits.data(), waits.size(), next.poll_ms()) < 0) continue;
        if (waits[0].revents) read(children.back().out(), false);
        open = static_cast<bool>(children.back().out());
        for (size_t i = 0; i < children.size(); ++i) {
            // The first two entries are the output and the cancel, so the errors of child 0 are at
            // index 2.
            if (waits[i + 2].revents) read(children[i].err(), true);
            open |= static_cast<bool>(children[i].err());
        }
        if (!stopping) {
            // When both come in the same round, it counts as cancelled and not as timed out.
            result.cancelled = limits.cancel.requested();
            result.timed_out = !result.cancelled && deadline.passed();
            if (!result.cancelled && !result.timed_out) continue;
            kill(-children[0].pid(), SIGTERM);
            // With force the grace is zero, so SIGKILL follows in the next round; with a grace of
            // 800 ms it follows that long after SIGTERM.
            kill_at = Deadline::in(limits.force.requested() ? std::chrono::milliseconds(0) : limits.grace);
        } else if (!killed && kill_at.passed()) {
            killed = true;
            kill(-children[0].pid(), SIGKILL);
        }
    }
    // The first one leads the group: it is waited for last, so that the group's number stays ours.
    for (size_t i = children.size(); i-- > 0;) {
        auto end = children[i].wait(kill_at.or_earlier(deadline));
        // A program can close its streams and go on running. One that hasn't ended by the earlier
        // of the two deadlines is stopped here.
        ChildEnd how = end ? *end : children[i].stop(limits.grace);
        // As in a shell's plain pipeline, the last program's end is the end of all; a failure
        // further up shows only in what it printed.
        if (i + 1 == children.size()) result.end = how;
    }
    return result;
}

}  // namespace

Result<CommandEnd> run_plan(const policy::DirectPlan& plan, const std::string& cwd,
                            const config::AgentIdentity& identity, const CommandLimits& limits,
                            const CommandHooks& hooks) {
    const Stages stages = plan.stages;
    if (stages.empty() || stages.size() > kMostStages) return fail("InvalidDirectPlan");
    if (limits.cancel.requested()) return fail("CancelledBeforeExecution");
    const Deadline deadline = limits.time ? Deadline::in(*limits.time) : Deadline();
    CommandEnd result;
    // A stage with `then` opens a new pipeline. With five stages and `then` on the third, stages 0
    // and 1 run first, then 2 to 4. The mark on the very first stage is never looked at.
    for (size_t first = 0, next; first < stages.size(); first = next) {
        next = first + 1;
        while (next < stages.size() && !stages[next].then) ++next;
        auto commands = commands_of(plan, stages.subspan(first, next - first), cwd, identity, limits.cancel);
        // Before the first pipeline nothing has run, and the caller gets an error. Later something
        // has, so it is a cancelled end without a status.
        if (!commands && commands.error() == "Cancelled")
            return first ? Result<CommandEnd>(CommandEnd{.cancelled = true})
                         : fail("CancelledBeforeExecution");
        if (!commands) {
            const bool missing = commands.error() == "NotRepository";
            hooks.output(true, missing ? kNoRepository : kChanged);
            // The model sees this as a command that failed: 128 for a missing repository, as git
            // itself exits, and 126 for any other reason not to run.
            return CommandEnd{.end = ChildEnd{ChildEnd::Kind::exited, missing ? 128 : 126}};
        }
        result = TRY(run_pipeline(*std::move(commands), deadline, limits, hooks));
        // The next pipeline runs only after success, like `&&`. The result is that of the last
        // pipeline that ran.
        if (!result.end || !result.end->ok() || result.cancelled || result.timed_out) break;
    }
    return result;
}

}  // namespace zelk::tools::shell
