/*
 * Measures what hooks cost an agent that has twenty of them: asking whether a hook is for an
 * event, looking at the files again at each step, and running one command. The fixture writes the
 * hook file and the settings into a temporary folder, trusts the hooks and refreshes the runtime,
 * which would count as off without that. The last benchmark runs the same program without the hook
 * code, so what it takes less than the one before is the share of the hooks.
 */
#include <benchmark/benchmark.h>

#include "base/process/child.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/extensions/hooks/waiting.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

// An agent in a folder with twenty hooks, one of them for the shell.
struct WithHooks {
    WithHooks() {
        std::string text;
        // Number 0 matches "Bash", the others "tool_1" to "tool_19"; a comma goes before each but
        // the first.
        for (int i = 0; i < 20; ++i)
            text += (i ? "," : "") +
                    (R"({"matcher":")" + (i ? "tool_" + std::to_string(i) : std::string("Bash"))) +
                    R"(","hooks":[{"type":"command","command":["/bin/true",")" + std::to_string(i) + "\"]}]}";
        folder.write("w/.zelk/hooks.json", R"({"hooks":{"PreToolUse":[)" + text + "]}}");
        folder.write("home/.zelk/settings.json", R"({"experimental":{"hooks":true}})");
        (void)trust_hooks(look_at_hooks(folder / "w"));
        auto settings =
            config::ActiveSettings::load({.workspace = folder / "w", .flags = {}, .set = {}, .rules = {}});
        HookEventRecord agent{.cwd = folder / "w", .project_dir = folder / "w"};
        hooks = std::make_unique<HookRuntime>(std::make_shared<HookFiles>(folder / "w"), std::move(*settings),
                                              std::move(agent));
        hooks->refresh();
    }

    // The order counts: the folder must exist before HOME can point into it, and both variables
    // are set before the constructor's body loads the settings.
    const test::TempFolder folder;
    const test::TempEnvironment home{"HOME", (folder / "home").c_str()}, state{"ZELK_HOME", nullptr};
    std::unique_ptr<HookRuntime> hooks;
};

void SomeHooks_EventForNone(benchmark::State& state) {
    const WithHooks in;
    for (auto _ : state) {
        // No hook is for this event, so one bit of the set answers; the next line has to try the
        // matchers.
        benchmark::DoNotOptimize(in.hooks->listens(HookEvent::stop));
        benchmark::DoNotOptimize(in.hooks->listens(in.hooks->record(HookEvent::pre_tool_use, "read_file")));
    }
}
BENCHMARK(SomeHooks_EventForNone)->Unit(benchmark::kMicrosecond);

void SomeHooks_LookedAtOnceAStep(benchmark::State& state) {
    const WithHooks in;
    for (auto _ : state) {
        in.hooks->refresh();
        // After the first round the set is the same one as before, so this returns early.
        benchmark::DoNotOptimize(in.hooks->news());
    }
}
BENCHMARK(SomeHooks_LookedAtOnceAStep)->Unit(benchmark::kMicrosecond);

// Beside it, what its command takes alone.
void SomeHooks_OneRuns(benchmark::State& state) {
    const WithHooks in;
    // The matcher says "Bash"; the two meet through the foreign names of the tool.
    const HookEventRecord record = in.hooks->record(HookEvent::pre_tool_use, "shell");
    for (auto _ : state)
        if (in.hooks->run(record, Cancel::never()).ran != 1) state.SkipWithError("it didn't run");
}
BENCHMARK(SomeHooks_OneRuns)->Unit(benchmark::kMicrosecond)->UseRealTime();

void SomeHooks_ItsCommandAlone(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(zelk::run({.argv = {"/bin/true", "0"}}, {}, Cancel::never(), "{}"));
}
BENCHMARK(SomeHooks_ItsCommandAlone)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
}  // namespace zelk::extensions
