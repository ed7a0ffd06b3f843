#include "engine/tools/shell/direct_run.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

namespace zelk::tools::shell {
namespace {

constexpr size_t kMostStages = 8;

std::vector<std::string> stage_environment(bool git, const config::AgentIdentity& identity) {
    std::vector<std::string> entries{"PATH=/usr/bin:/bin", "LC_ALL=C", "LANG=C"};
    if (git) {
        for (const char* fixed :
             {"GIT_OPTIONAL_LOCKS=0", "GIT_TERMINAL_PROMPT=0", "GIT_PAGER=cat", "PAGER=cat"})
            entries.emplace_back(fixed);
        for (const char* name :
             {"HOME", "XDG_CONFIG_HOME", "GIT_CONFIG_GLOBAL", "GIT_CONFIG_SYSTEM", "GIT_CONFIG_NOSYSTEM"})
            if (const char* value = std::getenv(name)) entries.push_back(std::string(name) + "=" + value);
    }
    return config::agent_environment(identity, std::move(entries));
}

Result<std::vector<Child>> start_all(const policy::DirectPlan& plan, const std::string& cwd,
                                     const config::AgentIdentity& identity) {
    std::vector<Child> children;
    Fd input;  // the end of the last one's output
    for (const auto& stage : plan.stages) {
        const bool last = children.size() + 1 == plan.stages.size();
        Command command{
            .argv = stage.argv, .cwd = cwd, .environment = stage_environment(stage.git, identity)};
        if (!children.empty()) command.join_group = children[0].pid();
        if (input) {
            command.in = Command::Stream::inherit;
            command.extra_fds.emplace_back(input.get(), 0);
        }
        Fd next, output;
        if (!last) {
            int ends[2];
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

}  // namespace

Result<CommandEnd> run_pipeline(const policy::DirectPlan& plan, const std::string& cwd,
                                const config::AgentIdentity& identity, const SessionLimits& limits,
                                const SessionHooks& hooks) {
    if (plan.stages.empty() || plan.stages.size() > kMostStages) return fail("InvalidDirectPlan");
    if (limits.cancel.requested()) return fail("CancelledBeforeExecution");
    const Deadline deadline = limits.time ? Deadline::in(*limits.time) : Deadline();
    auto children = TRY(start_all(plan, cwd, identity));
    if (hooks.started) hooks.started(children[0].pid());

    CommandEnd result;
    Deadline kill_at;
    bool killed = false;
    std::vector<char> buffer(64 << 10);
    auto read = [&](Fd& from, bool to_stderr) {
        ssize_t got = ::read(from.get(), buffer.data(), buffer.size());
        if (got < 0 && errno == EINTR) return;
        if (got <= 0) return from.reset();
        hooks.output(to_stderr, {buffer.data(), static_cast<size_t>(got)});
    };
    // These programs start no others: when their streams are closed, they have ended or are about to.
    for (bool open = true; open;) {
        const bool stopping = result.cancelled || result.timed_out;
        std::vector<pollfd> waits{{children.back().out().get(), POLLIN, 0},
                                  {stopping ? -1 : limits.cancel.fd(), POLLIN, 0}};
        for (Child& child : children) waits.push_back({child.err().get(), POLLIN, 0});
        Deadline next = !stopping ? deadline : killed ? Deadline() : kill_at;
        if (poll(waits.data(), waits.size(), next.poll_ms()) < 0) continue;
        if (waits[0].revents) read(children.back().out(), false);
        open = static_cast<bool>(children.back().out());
        for (size_t i = 0; i < children.size(); ++i) {
            if (waits[i + 2].revents) read(children[i].err(), true);
            open |= static_cast<bool>(children[i].err());
        }
        if (!stopping) {
            result.cancelled = limits.cancel.requested();
            result.timed_out = !result.cancelled && deadline.passed();
            if (!result.cancelled && !result.timed_out) continue;
            kill(-children[0].pid(), SIGTERM);
            kill_at = Deadline::in(limits.force.requested() ? std::chrono::milliseconds(0) : limits.grace);
        } else if (!killed && kill_at.passed()) {
            killed = true;
            kill(-children[0].pid(), SIGKILL);
        }
    }
    // The first one leads the group: it is waited for last, so that the group's number stays ours.
    for (size_t i = children.size(); i-- > 0;) {
        auto end = children[i].wait(kill_at.or_earlier(deadline));
        ChildEnd how = end ? *end : children[i].stop(limits.grace);
        if (i + 1 == children.size()) result.end = how;
    }
    return result;
}

}  // namespace zelk::tools::shell
