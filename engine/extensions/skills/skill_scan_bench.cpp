/*
 * Measures how long a scan of 1,000 skills takes, once with nothing known from before and once
 * with a scan that keeps what it found. Both benchmarks look at the same kind of generated
 * workspace in a temporary folder, which is written before the timed loop starts.
 */
#include <benchmark/benchmark.h>

#include "engine/extensions/skills/skill_scan.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

// A workspace with 1,000 skills, every fiftieth of them broken.
struct Workspace {
    Workspace() {
        for (int i = 0; i < 1000; ++i)
            folder.write("w/.claude/skills/skill-" + std::to_string(i) + "/SKILL.md",
                         i % 50 == 0 ? "---\nname:\n---\n"
                                     : "---\nname: skill-" + std::to_string(i) +
                                           "\ndescription: Reviews a change of kind " + std::to_string(i) +
                                           "\n---\nLook at it.\n");
    }
    // Stands before the two below, which build their paths from it: members are initialized in the
    // order of their declaration.
    const test::TempFolder folder;
    const test::TempEnvironment home{"HOME", (folder / "home").c_str()},
        state{"ZELK_HOME", (folder / "home/.zelk").c_str()};
    const SkillReach reach{{}};
};

void ManySkills_FirstLook(benchmark::State& state) {
    const Workspace workspace;
    for (auto _ : state) {
        // A new scan for each round: one that is kept would remember the round before.
        SkillScan scan(workspace.folder / "w");
        benchmark::DoNotOptimize(scan.look(workspace.reach, Cancel::never()));
    }
}
BENCHMARK(ManySkills_FirstLook)->Iterations(30)->Unit(benchmark::kMillisecond);

void ManySkills_NothingChanged(benchmark::State& state) {
    const Workspace workspace;
    SkillScan scan(workspace.folder / "w");
    // The first of the 100 rounds still finds nothing remembered, so it does the full work.
    for (auto _ : state) benchmark::DoNotOptimize(scan.look(workspace.reach, Cancel::never()));
}
BENCHMARK(ManySkills_NothingChanged)->Iterations(100)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::extensions
