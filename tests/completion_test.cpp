/*
 * Types unfinished command lines into real interactive shells and looks on the screen for what the
 * completion script makes of them, then compares the printed script with the command table. The
 * first test runs once for each shell, in a fresh home whose start file loads the script by
 * calling zelk. Its cases share one running shell, so each has to leave an empty line to the next.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "engine/cli/command_table.h"
#include "tests/program.h"
#include "tests/terminal/terminal.h"

namespace zelk::test {
namespace {

struct CompletedShell {
    std::string name, start_file, start;  // the file that it reads in a home folder, and what stands there
    std::vector<std::string> words;
};
// GoogleTest finds this by the type's namespace and prints the name where it would otherwise print
// the bytes of the struct.
void PrintTo(const CompletedShell& shell, std::ostream* out) { *out << shell.name; }

class Completion : public testing::TestWithParam<CompletedShell> {};

// A real shell, as a person has it who followed the script's first lines.
TEST_P(Completion, FinishesWhatIsTyped) {
    const CompletedShell& shell = GetParam();
    const std::string program = "/usr/bin/" + shell.name;
    if (::access(program.c_str(), X_OK) != 0) GTEST_SKIP() << shell.name << " isn't installed";
    Program zelk;
    zelk.home.write(shell.start_file, shell.start);
    zelk.home.write("work/notes.txt", "");
    std::filesystem::create_directory(zelk.home / "bin");
    // The start files call plain "zelk", so the program gets that name in a folder which is put
    // first in PATH below.
    std::filesystem::create_symlink(std::getenv("ZELK_PROGRAM"), zelk.home / "bin/zelk");
    Command command = zelk.command({}, {"TERM=xterm-256color", "LANG=C.UTF-8"});
    command.argv = {program};
    command.argv.insert(command.argv.end(), shell.words.begin(), shell.words.end());
    command.cwd = zelk.home / "work";
    for (std::string& variable : *command.environment)
        if (variable.starts_with("PATH=")) variable = "PATH=" + (zelk.home / "bin") + ":/usr/bin:/bin";
    Terminal terminal(command, {.columns = 120, .rows = 40});
    // The prompt is set in the start file and printed only after that file was read, so the
    // completions are loaded before the first key is typed.
    ASSERT_TRUE(terminal.shows("ready>")) << terminal.screen();

    struct Case {
        std::string typed, shown;
    };
    for (const Case& c : std::vector<Case>{
             {"zelk perm\t", "zelk permissions"},
             {"zelk --no-add\t", "zelk --no-additional-dirs"},
             {"zelk --model m ask --str\t", "ask --stream-events"},  // m is no command
             {"zelk ask --provider gro\t", "--provider grok"},
             {"zelk ask --provider=cod\t", "--provider=codex"},
             {"zelk acp --provider=grok --permission-mode=f\t", "--permission-mode=full-access"},
             {"zelk ask --resume=\t", "ask --resume=last"},
             {"zelk config get permission_\t", "get permission_mode"},
             {"zelk config set status_line.c\t", "set status_line.context"},
             {"zelk config set permission_m\tX", "set permission_mX"},  // has a command of its own
             {"zelk ask --image no\t", "--image notes.txt"},
             {"zelk ask --image=no\t", "--image=notes.txt"}}) {
        terminal.type(c.typed);
        EXPECT_TRUE(terminal.shows(c.shown)) << c.typed << "\n" << terminal.screen();
        // Ctrl+U clears the line. Without it the next case would be typed behind this one.
        terminal.type("\x15");
    }
}

// All three start files set the same prompt, which the test waits for. In zsh compinit has to run
// before the script is loaded, as it defines what completions register with; -u keeps it from
// stopping to ask about folders of other owners, and -d leaves out system-wide files such as
// /etc/zshrc.
INSTANTIATE_TEST_SUITE_P(
    Shells, Completion,
    testing::Values(
        CompletedShell{"bash", ".bashrc", "PS1='ready> '\neval \"$(zelk completion bash)\"\n", {"-i"}},
        CompletedShell{"zsh",
                       ".zshrc",
                       "PS1='ready> '\nautoload -Uz compinit && compinit -u\n"
                       "source <(zelk completion zsh)\n",
                       {"-d", "-i"}},
        CompletedShell{"fish",
                       ".config/fish/config.fish",
                       "set -g fish_greeting\nfunction fish_prompt; echo -n 'ready> '; end\n"
                       "zelk completion fish | source\n",
                       {"-i"}}),
    [](const auto& shell) { return shell.param.name; });

TEST(CompletionScript, HoldsTheCommandsOfThisBuildOnly) {
    Program zelk;
    const std::string script = zelk.run({"completion", "bash"}).out;
    for (const cli::CommandSpec& command : cli::commands()) {
        // The indentation and the quotes belong to the search, so a name inside a longer one or in
        // a description doesn't count.
        const bool is_there = script.contains("        '" + std::string(command.name) + "') echo '");
        // Checks both directions: a command that can't run, is hidden or is "mod" must be missing,
        // and each other one must be there.
        EXPECT_EQ(is_there, command.run && !command.hidden && command.name != "mod") << command.name;
    }
    EXPECT_FALSE(script.contains("@@"));

    // Shell names are matched with their case. A wrong name gets a reason before the usage, a
    // missing one the usage alone.
    const RunResult refused = zelk.run({"completion", "Bash"});
    EXPECT_EQ(refused.end.value, 2);
    EXPECT_EQ(refused.err,
              "zelk completion: unknown shell Bash; choose bash, zsh, or fish\n"
              "usage: zelk completion bash|zsh|fish\n");
    EXPECT_EQ(zelk.run({"completion"}).err, "usage: zelk completion bash|zsh|fish\n");
}

}  // namespace
}  // namespace zelk::test
