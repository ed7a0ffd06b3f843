/*
 * Runs a sign-in command in the first terminal emulator that can be found and started. The command
 * has to be one of a fixed list; it becomes a small shell script, which is handed to one emulator
 * after another until a start succeeds. A detached thread then waits for that window, so the
 * caller has its answer while the sign-in still goes on. If nothing starts, the error comes from
 * the last failed start, or names what was looked for.
 */
#include "background/cli_bridge/sign_in_terminal.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "background/cli_bridge/agent_programs.h"
#include "base/error_words.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"

namespace zelk::background {
namespace {

constexpr std::string_view kLoginCommands[] = {"agy login", "muse auth set", "claude auth login",
                                               "opencode auth login"};

struct Terminal {
    std::string_view program;
    std::vector<std::string> words;  // before the script
};
// The order is the order of trying. Each entry has its emulator's own way to say that a command
// follows, and ends in "sh -lc", because the script is appended as the very next argument.
const std::vector<Terminal>& terminal_emulators() {
    static const std::vector<Terminal> all = {{"x-terminal-emulator", {"-e", "sh", "-lc"}},
                                              {"gnome-terminal", {"--", "sh", "-lc"}},
                                              {"konsole", {"-e", "sh", "-lc"}},
                                              {"xfce4-terminal", {"-x", "sh", "-lc"}},
                                              {"kitty", {"sh", "-lc"}},
                                              {"alacritty", {"-e", "sh", "-lc"}},
                                              {"wezterm", {"start", "--", "sh", "-lc"}},
                                              {"xterm", {"-e", "sh", "-lc"}}};
    return all;
}

// The window outlives us, and is waited for so that no dead process stays while we live.
void let_go(Child child) {
    auto held = std::make_shared<Child>(std::move(child));
    if (auto thread = Thread::start("zelk-terminal", [held] { (void)held->wait(); })) thread->detach();
}

}  // namespace

Result<void> open_login_terminal(std::string_view command) {
    // The whole text must match, since it is pasted into a shell script below: "claude auth login"
    // passes, the same with one more word does not.
    if (std::ranges::find(kLoginCommands, command) == std::end(kLoginCommands))
        return fail("InvalidInput", "This is no sign-in that Zelk knows.");
    // With ";" the prompt also comes after a failed sign-in, so the window stays open and its
    // message can be read.
    const std::string script = std::string(command) + "; printf '\\nPress Enter to close...'; read _";
    const std::string program = find_agent_cli(command.substr(0, command.find(' ')));
    std::string tried;
    std::optional<Error> failed;
    for (const Terminal& terminal : terminal_emulators()) {
        tried += (tried.empty() ? "" : ", ") + std::string(terminal.program);
        const std::string path = find_agent_cli(terminal.program);
        if (path.empty()) continue;
        Command run{.argv = {path},
                    .in = Command::Stream::inherit,
                    .out = Command::Stream::inherit,
                    .err = Command::Stream::inherit,
                    .new_session = true,
                    .at_exit = AtExit::leave};
        run.argv.insert(run.argv.end(), terminal.words.begin(), terminal.words.end());
        run.argv.push_back(script);
        if (!program.empty()) run.environment = agent_cli_environment(program);
        if (auto child = Child::start(run)) {
            let_go(std::move(*child));
            return {};
        } else {
            // A failed start doesn't end the search; a later failure replaces this one.
            failed = std::move(child).error();
        }
    }
    if (failed) return fail(failed->name, error_reason(failed->name));
    return fail("FileNotFound", "No supported terminal emulator found (tried " + tried + ")");
}

}  // namespace zelk::background
