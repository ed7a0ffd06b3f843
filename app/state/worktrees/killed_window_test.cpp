// A window that is killed at any moment of a task in a worktree, and the next one, which finds all in order.
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <random>

#include "app/state/composer.h"
#include "app/state/project_list.h"
#include "app/state/submit.h"
#include "app/state/test_window.h"
#include "app/state/threads.h"
#include "app/state/worktrees/worktrees.h"
#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/process/pidfd.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

namespace fs = std::filesystem;
using Kind = WorktreeNotice::Kind;

// Forks a window that works through task after task, kills it, and looks with a new one at what is
// left in the same home. live() is the child's part, disorder() the parent's check afterwards.
class KilledWindowTest : public testing::Test, protected TestWindow {
protected:
    void SetUp() override {
        // Git wants a name and an email for its commits, and the branch name must not hang on the
        // default of the machine's git.
        home.write(".gitconfig", "[user]\nname=a\nemail=a@b\n[init]\ndefaultBranch=main\n");
        // It writes a file, and is content with it.
        test::use_model(home, writer_.url("/v1"), R"("session_titles":false,)");
        git("init -q; git add -A; git commit -qm first");
    }
    // Through a shell, so that quotes and several commands in one string work. Only what goes to
    // standard output comes back.
    std::string git(const std::string& words) {
        const auto done = run({.argv = {"sh", "-c", "git " + words}, .cwd = home / "work"}, {});
        return done ? done->out : "git doesn't run";
    }
    // A missing notice counts as not settled, just as one that tells of progress.
    bool until_settled(const std::string& root) {
        return until([&] {
            const auto notice = app->worktrees.notices.find(root);
            return notice != app->worktrees.notices.end() && notice->second.kind != Kind::progress;
        });
    }

    // Task after task, until the end comes.
    [[noreturn]] void live(int ready) {
        // Each step below waits for the one before, so a kill can fall into the creation, the
        // turn, the merge, the check or the removal. Later tasks also meet a repository that has
        // merges in it.
        open();
        until_ready();
        for (;;) {
            (void)::write(ready, "r", 1);
            app->worktrees.for_new_tasks = true;
            submit_composer_message(*app, "write the file");
            until([&] {
                return app->worktrees.starting == 0 && current_thread(*app) && !shown().items.empty();
            });
            until_idle();
            // One task at a time, so the last record is taken for the one just made.
            const WorktreeRecord record = app->worktrees.records.back();
            merge_worktree(*app, record);
            until_settled(record.root);
            start_worktree_check(*app, record, true);
            until([&] { return app->worktrees.notices.at(record.root).kind == Kind::confirm_removal; });
            // A copy, so that the report doesn't hang on a notice that may change during the
            // removal.
            remove_confirmed_worktree(*app, record,
                                      RemovalReport(app->worktrees.notices.at(record.root).report));
            until([&] {
                return app->worktrees.records.back().removed && current_thread(*app) && shown().loaded;
            });
            open_new_task(*app);
            until_ready();
        }
    }

    // What the next window finds, in words; empty: all is in order.
    std::string disorder() {
        std::string all;
        // Comes first: the new window needs time to settle what was begun, and the checks below
        // would otherwise find it half way.
        if (!until([&] { return begun_works(*store).empty(); })) all += "work that nobody finishes\n";
        read_worktrees(*app);
        const std::string trees = git("worktree list --porcelain"), branches = git("branch --list 'zelk/*'");
        size_t live = 0;
        for (const WorktreeRecord& record : app->worktrees.records) {
            if (record.removed) continue;
            ++live;
            if (!fs::exists(record.root + "/notes.txt")) all += "half a worktree: " + record.root + "\n";
            // With the newline, or a longer path that merely begins with this one would do.
            if (!trees.contains(record.root + "\n")) all += "git doesn't know " + record.root + "\n";
            const auto has_task = [&] {
                return std::ranges::any_of(app->projects, [&](const SidebarProject& project) {
                    return std::ranges::any_of(project.threads, [&](const SidebarThread& thread) {
                        return is_inside(thread.folder, record.root);
                    });
                });
            };
            // Waited for, as the list of projects may be filled later than that of the worktrees.
            if (!until(has_task)) all += "a worktree without a task: " + record.root + "\n";
        }
        const auto lines = [](const std::string& text) { return std::ranges::count(text, '\n'); };
        // Git prints four lines for each worktree: path, commit, branch and an empty one. Two live
        // ones and the main folder make 12 lines, which split into 12 or 13 pieces, and either
        // divided by 4 gives 3.
        if (split(trees, '\n').size() / 4 != live + 1) all += "others in git's list: " + trees;
        // One line for each branch, so a removed task must have lost its own as well.
        if (lines(branches) != static_cast<ptrdiff_t>(live)) all += "others among the branches: " + branches;
        // Two levels down: a folder for each repository, and in it one for each worktree.
        const std::string folder = home / ".zelk/worktrees";
        if (fs::exists(folder))
            for (const auto& repository : fs::directory_iterator(folder))
                for (const auto& tree : fs::directory_iterator(repository))
                    if (!find_live_worktree(app->worktrees.records, tree.path().string()))
                        all += "left over: " + tree.path().string() + "\n";
        // A merge cut short would show here as changed, staged or untracked files.
        if (const std::string status = git("status --porcelain"); !status.empty())
            all += "main folder: " + status;
        return all;
    }

    // A request that carries results follows the command, and ends the turn. Before that the model
    // asks for a command that appends the current nanoseconds, so each task has a change to merge.
    test::ModelServer writer_{[](const test::ModelRequest& request) -> test::ModelAnswer {
        if (!request.results.empty()) return {.text = "Done."};
        return {.calls = {{"shell", R"({"action":"run","command":"date +%N >> written.txt"})"}}};
    }};
};

TEST_F(KilledWindowTest, LeavesNothingHalfDone) {
    std::random_device random;
    // Three rounds, unless the variable holds a number.
    const int rounds = read_number<int>(environment_variable("ZELK_TEST_KILLS")).value_or(3);
    for (int round = 0; round < rounds; ++round) {
        int ready[2];
        ASSERT_EQ(::pipe(ready), 0);
        // Forked while the parent has no window open: it opens its own after the kill, and closes
        // it before the next round.
        const pid_t window = ::fork();
        if (window == 0) live(ready[1]);
        char sign;
        // Blocks until the child is about to begin its first task, so the delay doesn't count the
        // start.
        ASSERT_EQ(::read(ready[0], &sign, 1), 1);
        // From 0 to 1499 ms: a random 4000 gives 1000.
        const int ms = static_cast<int>(random() % 1500);
        {
            // A pidfd turns readable when its process ends, so a child that dies by itself cuts
            // the wait short. Its id stays taken until waitpid, so the kill can't hit another
            // process.
            const Fd process(::pidfd_open(window, 0));
            (void)wait_for_fd(process.get(), POLLIN, Deadline::in_ms(ms), Cancel::never());
        }
        ::kill(window, SIGKILL);
        ::waitpid(window, nullptr, 0);
        ::close(ready[0]), ::close(ready[1]);

        open();
        ASSERT_TRUE(until_ready());
        EXPECT_EQ(disorder(), "") << "killed after " << ms << " ms in round " << round;
        // Over a copy, since the removals change the list. Worktrees and their branches go here so
        // that the next round counts from none.
        for (const WorktreeRecord& record : WorktreeRecords(app->worktrees.records)) {
            if (record.removed) continue;
            const auto report = removal_report({.is_person = true}, record);
            ASSERT_TRUE(report) << report.error().text;
            remove_confirmed_worktree(*app, record, *report);
            ASSERT_TRUE(until([&] {
                return find_live_worktree(app->worktrees.records, record.root) == nullptr;
            })) << app->worktrees.notices.at(record.root).text;
            (void)git("branch -D " + record.branch);
        }
        close();
    }
}

}  // namespace
}  // namespace zelk::app
