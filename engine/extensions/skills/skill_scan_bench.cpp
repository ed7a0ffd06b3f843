#include <benchmark/benchmark.h>

#include "engine/extensions/skills/skill_scan.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

// A workspace with 1,000 skills, every fiftieth of them broken.
class ManySkills : public benchmark::Fixture {
protected:
    void SetUp(benchmark::State&) override {
        for (int i = 0; i < 1000; ++i)
            folder_.write("w/.claude/skills/skill-" + std::to_string(i) + "/SKILL.md",
                          i % 50 == 0 ? "---\nname:\n---\n"
                                      : "---\nname: skill-" + std::to_string(i) +
                                            "\ndescription: Reviews a change of kind " + std::to_string(i) +
                                            "\n---\nLook at it.\n");
    }
    const test::TempFolder folder_;
    const test::TempEnvironment home_{"HOME", (folder_ / "home").c_str()},
        state_{"ZELK_HOME", (folder_ / "home/.zelk").c_str()};
    const SkillReach reach_{{}};
};

BENCHMARK_DEFINE_F(ManySkills, FirstLook)(benchmark::State& state) {
    for (auto _ : state) {
        SkillScan scan(folder_ / "w");
        benchmark::DoNotOptimize(scan.look(reach_, Cancel::never()));
    }
}
BENCHMARK_REGISTER_F(ManySkills, FirstLook)->Unit(benchmark::kMillisecond);

BENCHMARK_DEFINE_F(ManySkills, NothingChanged)(benchmark::State& state) {
    SkillScan scan(folder_ / "w");
    for (auto _ : state) benchmark::DoNotOptimize(scan.look(reach_, Cancel::never()));
}
BENCHMARK_REGISTER_F(ManySkills, NothingChanged)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::extensions
