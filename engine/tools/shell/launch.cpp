/*
 * Decides how a command is started and runs it to its end on the calling thread. An action with a
 * plan needs no shell, and a clean one gets a shell without start-up files. Others get the state
 * that LoginShell captured or, where that is missing or can't be restored, a shell that reads the
 * files again. One deadline, set when the Launcher is made, covers the wait for that state and
 * every run after it. The ways through a shell meet in run_shell, which settles environment and
 * limits.
 */
#include "engine/tools/shell/launch.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/agent_environment.h"
#include "engine/tools/shell/direct_run.h"
#include "engine/tools/shell/invocation.h"
#include "engine/tools/shell/session_protocol.h"
#include "engine/tools/shell/snapshot_command.h"

namespace zelk::tools::shell {
namespace {

using std::chrono::milliseconds;

constexpr std::string_view kChangedFiles =
    "zelk did not run this command: the shell startup files changed after it was approved. Request it again "
    "to ask for approval.\n";

// What programs find there, whatever our own terminal is.
void set_terminal(std::vector<std::string>& environment) {
    // The whole name is compared, so TERMINFO stays. Without COLUMNS and LINES programs ask the
    // terminal itself for its size, which can change.
    std::erase_if(environment, [](std::string_view entry) {
        return is_one_of(entry.substr(0, entry.find('=')),
                         {"TERM", "TERMCAP", "COLUMNS", "LINES", "TERM_PROGRAM", "TERM_PROGRAM_VERSION"});
    });
    environment.emplace_back("TERM=xterm-256color");
}

// Keeps references only, so what it is given must outlive run().
class Launcher {
public:
    Launcher(const Launch& what, LoginShell& login, const CommandHooks& hooks, const Cancel& stop,
             const Cancel& force)
        : what_(what),
          login_(login),
          hooks_(hooks),
          stop_(stop),
          force_(force),
          deadline_(what.time ? Deadline::in(*what.time) : Deadline()) {}

    Result<CommandEnd> run() {
        const policy::CommandAction& action = what_.action;
        if (action.plan) return run_plan(*action.plan, action.cwd, what_.identity, limits(), hooks_);
        if (action.env == policy::CommandAction::Env::clean)
            return run_shell(TRY(clean_shell(action.shell_path, action.command)));
        auto kind = shell_kind(action.shell_path);
        // LoginShell captures nothing of PowerShell, and asking for it would put the state of the
        // usual shell out of date.
        if (kind == ShellKind::powershell || action.command.text().contains('\0'))
            return run_start_up_files();
        auto snapshot = login_.get(action.shell_path, deadline_, stop_);
        // Job::report shows this as stopped with TimeoutExpired, not as lost: the command never
        // began.
        if (!snapshot && snapshot.error() == "Timeout") return CommandEnd{.began = false, .timed_out = true};
        if (!snapshot) return fail("CancelledBeforeExecution");
        // Asked after get(), which may itself notice an edit. Approved at generation 3, with
        // .zshrc changed since, it finds 4 here and the command doesn't run. Status 126 is the
        // shells' own for a command that can't be executed.
        if (what_.approved_generation && *what_.approved_generation != login_.generation(action.shell_path)) {
            trace("shell", "not run: the start-up files changed since it was approved");
            hooks_.output(true, kChangedFiles);
            return CommandEnd{.end = ChildEnd{ChildEnd::Kind::exited, 126}};
        }
        // A capture that failed is no error of get(): it gives a null pointer, and the files run
        // for this command.
        return *snapshot ? run_snapshot(*snapshot) : run_start_up_files();
    }

private:
    Result<CommandEnd> run_snapshot(const std::shared_ptr<const ShellSnapshot>& snapshot) {
        // In a terminal no mark is looked for, so there is no second try.
        if (what_.terminal) {
            SnapshotCommand restored = snapshot_for_terminal(*snapshot, what_.action.command);
            return run_shell(std::move(restored.argv), std::move(restored.script), snapshot->environment,
                             hooks_);
        }
        SnapshotCommand restored = snapshot_command(*snapshot, what_.action.command);
        MarkFilter filter(restored.failure_mark);
        CommandHooks hooks = hooks_;
        // Our own mark mustn't show in what the command prints. It is looked for on stderr only;
        // stdout passes untouched.
        hooks.output = [&](bool to_stderr, std::string_view bytes) {
            if (!to_stderr) return hooks_.output(false, bytes);
            if (std::string shown = filter.pass(bytes); !shown.empty()) hooks_.output(true, shown);
        };
        auto end =
            run_shell(std::move(restored.argv), std::move(restored.script), snapshot->environment, hooks);
        // What the filter still holds back when the command is over belongs to the output too.
        if (std::string shown = filter.rest(); !shown.empty()) hooks_.output(true, shown);
        // Both signs are needed. A command may exit with kNotRun by itself, and running it again
        // would do its work twice.
        const bool not_restored = end && filter.found() && end->end &&
                                  end->end->kind == ChildEnd::Kind::exited && end->end->value == kNotRun;
        if (!not_restored) return end;
        // Rejected first, so that later commands don't fail on the same snapshot before they fall
        // back.
        login_.reject(snapshot);
        return run_start_up_files();
    }

    Result<CommandEnd> run_start_up_files() {
        return run_shell(TRY(user_shell(what_.action.shell_path, what_.action.command)));
    }

    Result<CommandEnd> run_shell(std::vector<std::string> argv) {
        return run_shell(std::move(argv), {}, {}, hooks_);
    }
    Result<CommandEnd> run_shell(std::vector<std::string> argv, std::string script,
                                 std::optional<std::vector<std::string>> environment,
                                 const CommandHooks& hooks) {
        CommandStart command{.argv = std::move(argv),
                             .cwd = what_.action.cwd,
                             .environment = config::agent_environment(what_.identity, std::move(environment)),
                             .script = std::move(script),
                             .terminal = what_.terminal};
        // After agent_environment, so that no TERM from there is left beside ours.
        if (what_.terminal) set_terminal(command.environment);
        return run_in_session(command, limits(), hooks);
    }

    CommandLimits limits() const {
        CommandLimits limits{.cancel = stop_, .force = force_};
        if (what_.grace) limits.grace = *what_.grace, limits.ends_others = true;
        // Worked out anew for each run: of 60 s, 4 s spent on the snapshot leave 56. A deadline
        // already past gives 1 ms, never zero or less, so the run ends as a time-out like any
        // other.
        if (what_.time)
            limits.time =
                std::max(milliseconds(1),
                         std::chrono::duration_cast<milliseconds>(deadline_.at() - Deadline::Clock::now()));
        return limits;
    }

    const Launch& what_;
    LoginShell& login_;
    const CommandHooks& hooks_;
    const Cancel &stop_, &force_;
    Deadline deadline_;
};

}  // namespace

Result<CommandEnd> launch(const Launch& what, LoginShell& login, const CommandHooks& hooks,
                          const Cancel& stop, const Cancel& force) {
    return Launcher(what, login, hooks, stop, force).run();
}

}  // namespace zelk::tools::shell
