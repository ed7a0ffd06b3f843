/*
 * Times the making of a task's worktree, beside plain `git worktree add`, and the report behind a
 * worktree's menu. Both run real git on a thousand small committed files, set up before the timed
 * loop. Wall-clock time is measured, since child processes do much of the work.
 */
#include <benchmark/benchmark.h>

#include "app/state/worktrees/create.h"
#include "app/state/worktrees/remove.h"
#include "base/process/child.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

class Repository {
public:
    Repository() {
        home_.write(".gitconfig", "[user]\nname=a\nemail=a@b\n[init]\ndefaultBranch=main\n");
        for (int i = 0; i < 1000; ++i) home_.write("work/f" + std::to_string(i), "text");
        git("init -q; git add -A; git commit -qm first");
    }
    // The shell lets one string hold several commands, but only the first gets its `git` from
    // here.
    void git(const std::string& words) const {
        (void)run({.argv = {"sh", "-c", "git " + words}, .cwd = folder()}, {});
    }
    std::string folder() const { return home_ / "work"; }
    std::string store() const { return home_ / ".zelk"; }

private:
    test::TempFolder home_;
    // Stands after home_, whose path it needs, and is set before the constructor's body runs git,
    // which needs the name and email written there.
    test::TempEnvironment home_variable_{"HOME", home_.path().c_str()}, state_variable_{"ZELK_HOME", nullptr};
};

// What a new worktree costs, and what `git worktree add` alone does.
void NewWorktree(benchmark::State& state) {
    const Repository repository;
    const auto store = background::AppStore::open(repository.store());
    int count = 0;
    for (auto _ : state) {
        if (state.range(0)) {
            if (!create_task_worktree(*store, repository.folder(), "a task", "do it", Cancel()))
                return state.SkipWithError("none is made");
        } else {
            // w1, w2 and so on: git refuses a branch or folder that exists already.
            const std::string name = "w" + std::to_string(++count);
            repository.git("worktree add -q --no-track -b " + name + " ../" + name);
        }
    }
}
BENCHMARK(NewWorktree)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

// From the click to what there is to merge.
void WorktreeMenu(benchmark::State& state) {
    const Repository repository;
    const auto store = background::AppStore::open(repository.store());
    const auto record = create_task_worktree(*store, repository.folder(), "a task", "do it", Cancel());
    for (auto _ : state)
        if (!record || !removal_report(GitCaller(), *record)) return state.SkipWithError("nothing to say");
}
BENCHMARK(WorktreeMenu)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::app
