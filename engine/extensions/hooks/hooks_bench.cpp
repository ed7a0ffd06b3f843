#include <benchmark/benchmark.h>

#include <optional>

#include "base/process/child.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/hooks/hooks.h"
#include "engine/extensions/hooks/waiting.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

// An agent in a folder with twenty hooks, one of them for the shell.
class SomeHooks : public benchmark::Fixture {
protected:
    void SetUp(benchmark::State&) override {
        home_.emplace("HOME", (folder_ / "home").c_str());
        state_.emplace("ZELK_HOME", nullptr);
        std::string hooks;
        for (int i = 0; i < 20; ++i)
            hooks += (i ? "," : "") +
                     (R"({"matcher":")" + (i ? "tool_" + std::to_string(i) : std::string("Bash"))) +
                     R"(","hooks":[{"type":"command","command":["/bin/true",")" + std::to_string(i) +
                     "\"]}]}";
        folder_.write("w/.zelk/hooks.json", R"({"hooks":{"PreToolUse":[)" + hooks + "]}}");
        folder_.write("home/.zelk/settings.json", R"({"experimental":{"hooks":true}})");
        (void)trust_hooks(look_at_hooks(folder_ / "w"));
        auto settings =
            config::ActiveSettings::load({.workspace = folder_ / "w", .flags = {}, .set = {}, .rules = {}});
        HookEventRecord agent{.cwd = folder_ / "w", .project_dir = folder_ / "w"};
        hooks_ = std::make_unique<HookRuntime>(std::make_shared<HookFiles>(folder_ / "w"),
                                               std::move(*settings), std::move(agent));
        hooks_->refresh();
    }
    void TearDown(benchmark::State&) override {
        hooks_.reset();
        state_.reset();
        home_.reset();
    }

    const test::TempFolder folder_;
    std::optional<test::TempEnvironment> home_, state_;  // all of these fixtures live at once
    std::unique_ptr<HookRuntime> hooks_;
};

BENCHMARK_DEFINE_F(SomeHooks, EventForNone)(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(hooks_->listens(HookEvent::stop));
        benchmark::DoNotOptimize(hooks_->listens(hooks_->record(HookEvent::pre_tool_use, "read_file")));
    }
}
BENCHMARK_REGISTER_F(SomeHooks, EventForNone)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(SomeHooks, LookedAtOnceAStep)(benchmark::State& state) {
    for (auto _ : state) {
        hooks_->refresh();
        benchmark::DoNotOptimize(hooks_->news());
    }
}
BENCHMARK_REGISTER_F(SomeHooks, LookedAtOnceAStep)->Unit(benchmark::kMicrosecond);

// Beside it, what its command takes alone.
BENCHMARK_DEFINE_F(SomeHooks, OneRuns)(benchmark::State& state) {
    const HookEventRecord record = hooks_->record(HookEvent::pre_tool_use, "shell");
    for (auto _ : state)
        if (hooks_->run(record, Cancel::never()).ran != 1) state.SkipWithError("it didn't run");
}
BENCHMARK_REGISTER_F(SomeHooks, OneRuns)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(SomeHooks, ItsCommandAlone)(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(zelk::run({.argv = {"/bin/true", "0"}}, {}, Cancel::never(), "{}"));
}
BENCHMARK_REGISTER_F(SomeHooks, ItsCommandAlone)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::extensions
