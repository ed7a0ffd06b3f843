#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <filesystem>

#include "background/usage/usage_stats.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

constexpr int64_t kNow = 1'700'000'000'000;

// 10,000 sessions with a gigabyte of logs.
struct ManySessions {
    ManySessions();
    const test::TempFolder home;
};
ManySessions::ManySessions() {
    std::string log = R"({"v":1,"seq":1,"ts":1700000000000,"kind":"session_created","id":"a"})"
                      "\n";
    for (int i = 0; i < 20; ++i) {
        log += R"({"v":1,"seq":2,"ts":1,"kind":"item","turn":1,"type":"tool_result","data":{"text":")" +
               std::string(4600, 'x') + "\"}}\n";
        log += fmt::format(
            R"({{"v":1,"seq":3,"ts":1,"kind":"item","turn":1,"type":"model_call","data":{{"at_ms":{},)"
            R"("elapsed_ms":8,"purpose":"turn","outcome":"completed","provider":"openrouter","model":"m-{}",)"
            R"("served_by":null,"served_model":null,"input_tokens":1000,"output_tokens":20}}}})"
            "\n",
            kNow - i * 86'400'000ll, i % 3);
    }
    for (int i = 0; i < 10'000; ++i) home.write("sessions/session-" + std::to_string(i) + "/log.jsonl", log);
}

// At first (0), and from then on.
void usage_of_many_sessions(benchmark::State& state) {
    static const ManySessions all;
    const test::TempFolder& home = all.home;
    auto collect = [&] {
        return collect_usage_stats(home / "sessions", home / "sums", kNow, Cancel::never());
    };
    if (state.range(0) == 1) collect();
    for (auto _ : state) {
        if (state.range(0) == 0) std::filesystem::remove(home / "sums");
        benchmark::DoNotOptimize(collect());
    }
}
BENCHMARK(usage_of_many_sessions)
    ->ArgName("known")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace zelk::background
