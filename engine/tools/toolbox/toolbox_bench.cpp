#include <benchmark/benchmark.h>

#include "engine/tools/toolbox/skills.h"
#include "engine/tools/toolbox/toolbox.h"

namespace zelk::tools {
namespace {

struct ManySkills : ToolboxSkills {
    explicit ManySkills(int64_t count) {
        for (int64_t i = 0; i < count; ++i)
            all.push_back(
                {"skill-" + std::to_string(i), "Reviews a change of kind " + std::to_string(i % 50), ""});
    }
    Result<std::vector<Skill>> list(Texts&, const Cancel&) override { return all; }
    Result<std::optional<ToolOutput>> open(const Wanted&, const ToolContext&) override {
        return std::nullopt;
    }
    std::vector<Skill> all;
};

void BM_SearchToolbox(benchmark::State& state) {
    Workshop workshop = make_workshop(std::make_shared<config::ActiveSettings>(config::LoadedSettings(), ""));
    workshop.skills = std::make_shared<ManySkills>(state.range(0));
    const ToolSet own = built_in_tools(workshop);
    ToolContext context;
    context.tools = own;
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
