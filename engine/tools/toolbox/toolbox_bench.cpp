/*
 * Measures one toolbox search among 2000 skills, from reading its arguments to the finished
 * answer, with the setup left out of the time.
 */
#include <benchmark/benchmark.h>

#include "engine/extensions/skills/skill_catalog.h"
#include "engine/tools/toolbox/toolbox.h"

namespace zelk::tools {
namespace {

// `told` holds places in `all`, so both grow together. With 2000 skills, each of the 50 kinds is
// shared by 40 of them: kind 7 by 7, 57, 107 and so on.
extensions::Skills many_skills(int64_t count) {
    extensions::Skills skills;
    for (int64_t i = 0; i < count; ++i) {
        skills.told.push_back(static_cast<uint32_t>(i));
        skills.all.push_back({.name = "skill-" + std::to_string(i),
                              .description = "Reviews a change of kind " + std::to_string(i % 50)});
    }
    return skills;
}

void BM_SearchToolbox(benchmark::State& state) {
    Workshop workshop = make_workshop(std::make_shared<config::ActiveSettings>(config::LoadedSettings(), ""));
    workshop.skills = std::make_shared<extensions::SkillCatalog>(many_skills(state.range(0)));
    const ToolSet own = built_in_tools(workshop);
    ToolContext context;
    context.tools = own;
    // Must be set, as the toolbox dereferences context.cancel.
    context.cancel = context.steer = &Cancel::never();
    const ToolCall call{.name = "toolbox", .arguments_json = R"({"search":"review a change of kind 7"})"};
    for (auto _ : state) {
        auto prepared = find_tool(own, "toolbox")->prepare(call, context);
        auto output = std::get<std::unique_ptr<ToolRun>>(*prepared)->run(context);
        benchmark::DoNotOptimize(output);
    }
}
BENCHMARK(BM_SearchToolbox)->Arg(2000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::tools
