/*
 * Checks command_names and failure_reason against tables of inputs and the words expected for
 * them. The names from one command line are joined with ", " so that one string holds the whole
 * expected list, and a mismatch prints its input. Reasons are checked first for shell output
 * wrapped in JSON, then for failures whose result sets no process.
 */
#include "engine/tui/activity/command_names.h"

#include <gtest/gtest.h>

#include "base/text/cut.h"
#include "engine/tui/activity/failure_reason.h"

namespace zelk::tui {
namespace {

TEST(CommandNames, SayWhatALineRuns) {
    struct Case {
        std::string_view command, names;
    };
    // An option's value must not pass for a program: in "sudo -u root rm x" only rm is a name. A
    // line that runs nothing gives an empty list, which joins to "".
    for (const Case& c : {
             Case{"git -C repo status --short", "git status"},
             Case{"npm run build && make -j4", "npm run build, make"},
             Case{"FOO=1 sudo -E /usr/bin/rg -n x", "rg"},
             Case{"env -u HOME -C /tmp ls", "ls"},
             Case{"timeout 30s pytest -x", "pytest"},
             Case{"cd /repo && git diff --stat HEAD~1 | tail -1", "git diff"},
             Case{"cat file | sort", "cat"},
             Case{"make |& tee log", "make, tee"},
             Case{"bash -lc 'git status && git diff'", "git status, git diff"},
             Case{"for f in a b; do echo $f; done", "echo"},
             Case{"for ((i = 0; i < 3; i++)); do echo $((i * 2)); done", "echo"},
             Case{"[[ $x =~ ^(a|b)$ && -f c ]] && ls", "ls"},
             Case{"m[$i]=1; ls", "ls"},
             Case{"python3 ./scripts/gen.py --fast", "python3 gen.py"},
             Case{"./run.sh", "./run.sh"},
             Case{"sudo -u root rm x", "rm"},
             Case{"case $1 in a|b) ls;; *) echo hi;; esac", "ls, echo"},
             Case{"f() { make; }; f && CC=gcc; $CC -v", "make, gcc"},
             Case{"\"$PYTHON\" -m pytest; $(which node) a.js", "$PYTHON, which"},
             Case{"cat <<EOF\nrm x\nEOF\n", "cat"},
             Case{"FOO=bar", ""},
             Case{"'' x && env \"\" ls", ""},
         })
        EXPECT_EQ(join(command_names(c.command), ", "), c.names) << c.command;
}

TEST(FailureReason, IsTheLineThatTellsMost) {
    struct Case {
        std::string_view output, reason;
    };
    for (const Case& c : {
             Case{"compiling\\nsrc/a.c:3: error: no x here\\nerror: build failed", "no x here"},
             Case{"bash: foo: command not found", "command not found"},
             Case{"/dev/fd/0: line 1: foo: command not found", "command not found"},
             Case{"cat: src/a.c: No such file or directory", "No such file or directory"},
             Case{"12 tests\\n3 tests failed\\nmake: *** [all] Error 1", "3 tests failed"},
             Case{"errors.txt\\nlast words", "last words"},  // a name, not a word
             Case{"These files need formatting:\\na.c\\nb.c", "These files need formatting"},
             Case{"", ""},
         }) {
        // The case goes into the JSON as it stands, so its backslash and n reach the parser as an
        // escape and become a line break there. A bare quote in a case would end the string early.
        ToolResult result{.failed = true, .output = R"({"output_delta":")" + std::string(c.output) + "\"}"};
        // Without a process, failure_reason would not read output_delta as a command's output.
        result.process = ActionEnd{.value = 1};
        const ToolCall call{.name = "shell", .arguments_json = R"({"command":"cat src/a.c"})"};
        EXPECT_EQ(failure_reason(call, result), c.reason) << c.output;
    }
    const ToolCall edit{.name = "edit_file"};
    // The prefix with the call's name has to go first, since the known sentence is matched at the
    // start of the text.
    EXPECT_EQ(failure_reason(edit, {.output = "edit_file failed: old_string is not unique (found 3 times)"}),
              "text found 3 times");
    EXPECT_EQ(failure_reason(edit, {.output = "file mutation target resolution failed: file_not_found"}),
              "file not found");
    const ToolCall shell{.name = "shell"};
    // There is no message here, so the code decides; it stands under error here and under failure
    // in the next check.
    EXPECT_EQ(failure_reason(shell, {.output = R"({"error":{"tool":"shell","code":"ExecutionNotFound"}})"}),
              "execution not found");
    EXPECT_EQ(failure_reason(shell, {.output = R"({"failure":{"action":"start","code":"pty_unavailable"}})"}),
              "terminal PTY is unavailable");
}

}  // namespace
}  // namespace zelk::tui
