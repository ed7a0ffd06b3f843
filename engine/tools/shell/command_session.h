#pragma once
#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/process/child.h"
#include "engine/terminal/session/live_terminal.h"

namespace zelk::tools::shell {

struct CommandStart {
    std::vector<std::string> argv;
    std::string cwd;
    std::vector<std::string> environment;  // "NAME=value"
    std::string script;                    // its standard input; then that ends
    // All that it prints and reads; then the script is the file kScriptFile. This thread serves it.
    std::shared_ptr<terminal::LiveTerminal> terminal;
};

struct CommandLimits {
    std::optional<std::chrono::milliseconds> time;
    std::chrono::milliseconds grace{800};     // between asking the command to end and ending it
    std::chrono::milliseconds drain{10'000};  // how long to hear those who stay behind and go on writing
    const Cancel& cancel = Cancel::never();
    const Cancel& force = Cancel::never();  // with `cancel`: no grace
    // What it started elsewhere ends only when it is asked to: it is, also when we are gone.
    bool ends_others = false;
};

struct CommandHooks {
    std::function<void(pid_t)> started;  // the process that looks after the command
    std::function<void(bool to_stderr, std::string_view)> output;
};

struct CommandEnd {
    std::optional<ChildEnd> end;  // none: nobody can tell how it ended
    bool began = true, timed_out{}, cancelled{};
    bool output_incomplete{};  // somebody still held the streams when we stopped listening
};

// Runs a command to its end, with all that it started in its session; what makes a session of its own
// (setsid) lives on, unless the command was stopped. CancelledBeforeExecution, FileNotFound and other errors
// of a start, ForegroundSessionSetupFailed, ForegroundSessionSetupTimedOut.
Result<CommandEnd> run_in_session(const CommandStart& command, const CommandLimits& limits,
                                  const CommandHooks& hooks);

}  // namespace zelk::tools::shell
