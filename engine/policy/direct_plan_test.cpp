#include "engine/policy/direct_plan.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/process/child.h"
#include "base/text/cut.h"
#include "engine/policy/routine_commands.h"
#include "tests/temp_folder.h"

namespace zelk::policy {
namespace {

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
    EXPECT_EQ(planned(std::string(8193, 'a')), "unsupported_argument");
}

// A repository may name programs for git to start: none of them runs.
TEST(DirectPlan, GitStartsNothingThatARepositoryNames) {
    test::TempFolder folder;
    auto git = [&](Texts words) {
        Command command{.argv = {"/usr/bin/git"}, .cwd = folder.path()};
        command.argv.insert(command.argv.end(), words.begin(), words.end());
        return run(std::move(command), {})->end.ok();
    };
    const std::string trap = "touch " + (folder / "trapped") + "; cat";
    folder.write(".gitattributes", "* filter=x diff=x\n");
    ASSERT_TRUE(git({"init", "-q", "."}));
    folder.write("file", "one\n");
    ASSERT_TRUE(git({"add", "."}));
    folder.write("file", "two\n");
    for (std::string key :
         {"filter.x.clean", "core.fsmonitor", "diff.x.textconv", "diff.external", "core.pager"})
        ASSERT_TRUE(git({"config", key, trap}));

    for (std::string_view command : {"git status --short", "git diff", "git diff --stat | cat"}) {
        auto plan = plan_direct_command(command, folder.path());
        ASSERT_TRUE(plan) << command;
        auto result = run({.argv = plan->stages[0].argv, .cwd = folder.path()}, {});
        EXPECT_TRUE(result->end.ok()) << result->err;
        EXPECT_TRUE(result->out.contains("file")) << command;
        EXPECT_FALSE(::access((folder / "trapped").c_str(), F_OK) == 0) << command;
    }
    ASSERT_TRUE(git({"config", "filter.a=b.clean", trap}));
    EXPECT_EQ(planned("git status", folder.path()), "unsafe_git");
    EXPECT_EQ(planned("git status", folder / "missing"), "unsafe_git");
}

TEST(RoutineCommands, AreTheProjectsOwn) {
    for (std::string_view command :
         {"npm test 2>&1", "npm ci && npm run build -- --x", "yarn install", "which node npm", "node -v",
          "zig build test", "zelk session current --tail 1000 --json", "zelk session current --tail=007"})
        EXPECT_EQ(routine_command(command), Routine::yes) << command;
    for (std::string_view command :
         {"git status && git remote -v", "git fetch --all", "git fetch origin --depth=1", "git worktree list",
          "git fetch me@host:path", "git fetch HTTPS://host/x", "git fetch -- ../x",
          "npm test && git status"})
        EXPECT_EQ(routine_command(command), Routine::unless_git_starts_programs) << command;
    for (std::string_view command : {"",
                                     "npm",
                                     "npm run",
                                     "npm test 2> err",
                                     "npm install --prefix=/opt",
                                     "pnpm ci",
                                     "npm -v x",
                                     "npm test; ls",
                                     "npm test | head",
                                     "npm test & ls",
                                     "npm test &&",
                                     "npm test\nls",
                                     "A=1 npm test",
                                     "git log",
                                     "git fetch",
                                     "git fetch --prune",
                                     "git fetch --upload-pack=x o",
                                     "git fetch ext::sh",
                                     "git fetch foo://x",
                                     "git -c core.pager=x status",
                                     "git status \"a;b\"",
                                     "which -a node",
                                     "node -e x",
                                     "zelk session current --tail 1001",
                                     "zelk session current --tail=00",
                                     "zelk session current --tail +5"})
        EXPECT_EQ(routine_command(command), Routine::no) << command;
}

}  // namespace
}  // namespace zelk::policy
