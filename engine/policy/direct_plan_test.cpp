/*
 * Checks the two planners by turning each plan, or the risk class of a refusal, into one line of
 * text and comparing it with a table. The first tests cover the strict planner, which runs unasked
 * commands; the later ones cover the planner for auto mode, which accepts more options, file
 * operands and fetches. The git tests share a fixture that builds real repositories in a temporary
 * folder, because planning a git command asks git for its settings. Some of them change the
 * configuration as they go, so the order of steps within a test matters.
 */
#include "engine/policy/direct_plan.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files/resolve_path.h"
#include "base/git/run.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::policy {
namespace {

// A refusal comes back as its risk class word, so one expected string covers both outcomes. Stages
// are joined with " | " whatever their `then` says. A git stage shows no program, since its argv
// holds git's words alone.
std::string planned(std::string_view command, const std::string& folder = "/") {
    auto plan = plan_direct_command(command, folder);
    if (!plan) return std::string(risk_class_word(plan.error()));
    Texts stages;
    for (const DirectPlan::Stage& stage : plan->stages) stages.push_back(join(stage.argv, " "));
    return join(stages, " | ");
}

TEST(DirectPlan, TakesOnlyWhatReads) {
    struct Case {
        std::string_view command, plan;
    };
    // The expected text is the rebuilt argv, not the input: `-aF` is split into `-a -F`, `--` goes
    // before the operands, and the count `1_0` comes out as 10. In `grep -in -- -x` the pattern
    // stays behind the `--`, so grep can't take it for an option. Nine stages of `cat` are refused
    // as a whole.
    for (const Case& c : {Case{"pwd", "/bin/pwd -P"},
                          Case{"pwd -L", "unsupported_argument"},
                          Case{"'ls' -aF src", "/bin/ls -a -F -- src"},
                          Case{"ls -R", "unsupported_argument"},
                          Case{"ls | grep -in -- -x | head -n 1_0 | wc -l",
                               "/bin/ls | /usr/bin/grep -i -n -- -x | /usr/bin/head -n 10 | /usr/bin/wc -l"},
                          Case{"grep x file", "unsupported_argument"},
                          Case{"cat file", "unsupported_argument"},
                          Case{"cat < file", "unsupported_input_redirect"},
                          Case{"printf '%s\\n' ok", "/usr/bin/printf %s\\n ok"},
                          Case{"printf '%d' 5", "unsupported_argument"},
                          Case{"printf '%s' a b", "unsupported_argument"},
                          Case{"printf -v x y", "unsupported_argument"},
                          Case{"cat|cat|cat|cat|cat|cat|cat|cat|cat", "process_or_system"},
                          Case{"ls > out", "filesystem_write"},
                          Case{"ls && ls", "unsupported_shell"},
                          Case{"ls\nls", "unsupported_shell"},
                          Case{"ls $HOME", "dynamic_shell"},
                          Case{"A=1 ls", "dynamic_shell"},
                          Case{"ls \\' ; rm x \\'", "unsupported_shell"},  // the quotes quote nothing
                          Case{"ls \\'\nrm x\\'", "unsupported_shell"},
                          Case{"ls |\\\n| rm", "unsupported_shell"},
                          Case{"rm -rf x", "filesystem_write"},
                          Case{"curl url", "network_access"},
                          Case{"bash -c x", "process_or_system"},
                          Case{"python3 x.py", "unknown_command"},
                          Case{"", "unknown_command"},
                          Case{"git push", "command_owned_input"},
                          Case{"git log --output=x", "unsupported_argument"}})
        EXPECT_EQ(planned(c.command), c.plan) << c.command;
    // An unknown program of ordinary length gives unknown_command, so the different class here
    // shows that the length decides.
    EXPECT_EQ(planned(std::string(8193, 'a')), "unsupported_argument");
}

// Two repositories side by side: `work` has one staged file and `other` is empty. Nothing is
// committed in either.
class GitPlan : public testing::Test {
protected:
    // Failures are reported with EXPECT_TRUE because GoogleTest's fatal assertions can't be used
    // in a constructor.
    GitPlan() {
        folder_.write("work/file", "one\n");
        for (const char* name : {"work", "other"}) EXPECT_TRUE(git({"init", "-q", name}));
        EXPECT_TRUE(git({"-C", "work", "add", "."}));
    }
    // Runs in the temporary folder, not in a repository, so callers choose one with `-C work`. The
    // words are taken by value because the program is put in front of them.
    bool git(Texts words) {
        words.insert(words.begin(), std::string(git::kGit));
        return run({.argv = words, .cwd = folder_.path()}, {})->end.ok();
    }
    test::TempFolder folder_;
    // Declared after folder_, whose path it needs, and set before the constructor's body first
    // starts git. With HOME here, git looks for ~/.gitconfig in the temporary folder and not in
    // that of whoever runs the tests.
    test::TempEnvironment home_{"HOME", folder_.path().c_str()};
};

TEST_F(GitPlan, KeepsToTheRepository) {
    const std::string work = folder_ / "work";
    struct Case {
        std::string command, plan;
    };
    // Paths after `--` pass when they lie in the work tree, also as an absolute path or with
    // `:(top)`. Given two paths of which one is outside, `git diff` compares them as plain files,
    // hence the refusals of /dev/null and ../other/x. A `head` without a count gets `-n 10`
    // written out.
    for (const Case& c :
         {Case{"git status -s", "status --ignore-submodules=all --short"},
          Case{"git log -n 1_0 | head",
               "log --ignore-submodules=all --color=never --max-count=10 | "
               "/usr/bin/head -n 10"},
          Case{"git diff -- file " + work + "/file ':(top)x'",
               "diff --ignore-submodules=all --color=never -- file " + work + "/file :(top)x"},
          Case{"git diff -- /dev/null file", "unsupported_argument"},
          Case{"git diff -- ../other/x", "unsupported_argument"},
          Case{"git diff --ext-diff", "unsupported_argument"}, Case{"git remote -v", "command_owned_input"}})
        EXPECT_EQ(planned(c.command, work), c.plan) << c.command;
    // Inside .git there is no work tree to keep to, and a missing folder can't be asked about;
    // both are refused before anything runs.
    EXPECT_EQ(planned("git log", work + "/.git"), "unsafe_git");
    EXPECT_EQ(planned("git status", work + "/missing"), "unsafe_git");
    EXPECT_EQ(planned("git status", folder_.path()),
              "status --ignore-submodules=all");  // git says that it is none
    // Git takes a relative core.worktree from the .git folder: work/.git/../../other is `other`.
    // The plan must then list that folder as shown besides the one it runs in. This comes last
    // because the setting changes every later git command in `work`.
    ASSERT_TRUE(git({"-C", "work", "config", "core.worktree", "../../other"}));
    EXPECT_EQ(plan_direct_command("git diff", work)->shows, (Texts{folder_ / "other", work}));
}

TEST_F(GitPlan, IsRoutineInAutoMode) {
    const std::string work = folder_ / "work";
    // Gives only the first word of each stage, which is the subcommand for git and the program's
    // path for others. Unlike planned(), it tells "&&" from "|" by the stage's `then`.
    auto routine = [&](std::string_view command) {
        auto plan = plan_routine_command(command, work);
        if (!plan) return std::string(risk_class_word(plan.error()));
        std::string all;
        for (const DirectPlan::Stage& stage : plan->stages)
            all += (stage.then ? " && " : all.empty() ? "" : " | ") + stage.argv[0];
        return all;
    };
    // Makes `origin` a known remote. `git fetch origin` is then accepted, while `git fetch
    // ../other`, the same place written as a path, is refused below.
    ASSERT_TRUE(git({"-C", "work", "remote", "add", "origin", "../other"}));
    for (std::string_view command :
         {"git status -sb", "git status -uno --ignored src", "git worktree list -v", "git remote -v 2>&1",
          "git log --oneline -5", "git fetch origin", "git fetch --all --depth=1",
          "git fetch origin main -q"})
        EXPECT_EQ(routine(command), split(command, ' ')[1]) << command;
    EXPECT_EQ(routine("git status && git remote -v 2>&1 && git worktree list | wc -l"),
              "status && remote && worktree | /usr/bin/wc");
    for (std::string_view command : {"git status -v",
                                     "git status --help",
                                     "git worktree add x",
                                     "git remote add x y",
                                     "git fetch",
                                     "git fetch --all --prune",
                                     "git fetch ../other",
                                     "git fetch other",
                                     "git fetch origin a:b",
                                     "git fetch file:///x",
                                     "git fetch origin --upload-pack=x",
                                     "git fetch --recurse-submodules origin",
                                     "git fetch origin | cat",
                                     "git status; ls",
                                     "git status &&",
                                     "&& git status",
                                     "git status || ls",
                                     "git status 2> x",
                                     "git status && npm test",
                                     "git remote -v x"}) {
        // The class isn't pinned down: the underscore in words such as unsupported_argument tells
        // a refusal from a plan, whose subcommands and paths here have none.
        const std::string found = routine(command);
        EXPECT_TRUE(found.contains('_')) << command << ": " << found;
    }
    // What the repository names would start, or be written over.
    struct Setting {
        const char *key, *value;
        // Whether `git fetch origin` stays routine with this setting; `git status` must stay so
        // either way.
        bool harmless;
    };
    for (const auto& [key, value, harmless] :
         {Setting{"core.sshCommand", "x", false}, Setting{"http.cookieFile", "x", false},
          Setting{"http.https://example.org/.sslVerify", "x", false},
          Setting{"http.https://example.org/.extraHeader", "x", true},
          Setting{"http.proxy", "http://example.org:3128", false},
          Setting{"remote.origin.proxy", "example.org:3128", false},
          Setting{"http.proxy", "socks5h://127.0.0.1:1080", true}, Setting{"http.proxy", "", true}}) {
        ASSERT_TRUE(git({"-C", "work", "config", key, value}));
        EXPECT_EQ(routine("git fetch origin"), harmless ? "fetch" : "command_owned_input") << key << value;
        EXPECT_EQ(routine("git status -sb"), "status");
        // Without this, a refused setting such as core.sshCommand would linger and make the later
        // harmless cases fail.
        ASSERT_TRUE(git({"-C", "work", "config", "--unset", key}));
    }
}

TEST(RoutinePlan, ReadsFilesWithHarmlessOptions) {
    test::TempFolder folder;
    folder.write("a/b", "text\n");
    // The target is relative to the link's own folder, so `link/b` is `a/b`.
    ASSERT_EQ(::symlink("a", (folder / "link").c_str()), 0);
    struct Case {
        std::string_view command, plan, reads;
    };
    // The argv keeps paths as written, while the reads tell where they lead: `link/../a/b` goes
    // through `a` back to the folder and ends at `a/b`, which is listed again for each operand.
    // `grep -rn` without a path reads the whole folder, and `ls -l` reads no contents. Options
    // after the operands move before the `--`. Within double quotes the shell keeps `\|` but turns
    // `\"` into a plain quote.
    for (const Case& c :
         {Case{"ls -l a", "/bin/ls -l -- a", ""},
          Case{"cat a/b link/../a/b", "/bin/cat -- a/b link/../a/b", "a/b a/b"},
          Case{"head -3 a/b | tail -n +2", "/usr/bin/head -3 -- a/b | /usr/bin/tail -n +2 --", "a/b"},
          Case{"grep -rn -A2 text", "/usr/bin/grep -rn -A2 -- text", "."},
          Case{"grep text a/b -i --include='*.c'", "/usr/bin/grep -i --include=*.c -- text a/b", "a/b"},
          Case{R"(grep -n "a\|\"b" a/b)", R"(/usr/bin/grep -n -- a\|"b a/b)", "a/b"},
          Case{"wc -l a/b", "/usr/bin/wc -l -- a/b", "a/b"}, Case{"cat link/b", "/bin/cat -- link/b", "a/b"},
          Case{"tail -f a/b", "unsupported_argument", ""}, Case{"grep -R x .", "unsupported_argument", ""},
          Case{"grep -f a/b c", "unsupported_argument", ""},
          Case{"wc --files0-from=a/b", "unsupported_argument", ""},
          Case{"cat < a/b", "unsupported_input_redirect", ""}, Case{"sort a/b", "unknown_command", ""}}) {
        const auto plan = plan_routine_command(c.command, folder.path());
        Texts stages, reads;
        if (plan) {
            for (const DirectPlan::Stage& stage : plan->stages) stages.push_back(join(stage.argv, " "));
            // The folder itself is written as "." and anything else relative to it, so the table
            // needs no temporary path.
            for (const DirectPlan::Read& read : plan->reads)
                reads.emplace_back(read.real == folder.path() ? "." : relative_to(folder.path(), read.real));
        }
        // After a refusal both lists are still empty, so such a case must expect no reads.
        EXPECT_EQ(plan ? join(stages, " | ") : risk_class_word(plan.error()), c.plan) << c.command;
        EXPECT_EQ(join(reads, " "), c.reads) << c.command;
    }
}

}  // namespace
}  // namespace zelk::policy
