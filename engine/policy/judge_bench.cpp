#include <benchmark/benchmark.h>

#include "base/text/redaction/secrets.h"
#include "engine/policy/target.h"

using namespace zelk::policy;

// A command against forty rules, none of which is about it.
static void judge_command(benchmark::State& state) {
    Permissions permissions{.folders = {"/work"}, .mode = zelk::PermissionMode::auto_};
    for (int i = 0; i < 40; ++i)
        permissions.rules.push_back(
            {"bash", "tool" + std::to_string(i) + " *", PermissionRule::Decision(i % 3)});
    const Action action = describe_command({.id = "1", .name = "shell"},
                                           {.command = "cmake --build build --target all", .cwd = "/"});
    for (auto _ : state)
        benchmark::DoNotOptimize(judge(action, permissions, {.rules_only = true}, zelk::Cancel::never()));
}
BENCHMARK(judge_command);

static void redact_output(benchmark::State& state) {
    std::string text;
    while (text.size() < 1 << 20)
        text += "src/main.cpp:12: note: candidate expects 2 arguments, 1 provided\n";
    for (auto _ : state) benchmark::DoNotOptimize(zelk::redact_secrets(text));
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(redact_output);
