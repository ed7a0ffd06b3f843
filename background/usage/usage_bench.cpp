/*
 * Measures collect_usage_stats over many session folders, once with no kept sums and once with all
 * of them known. The logs are written a single time and shared by both runs; between them only the
 * file of sums comes and goes.
 */
#include <benchmark/benchmark.h>

#include <filesystem>

#include "background/usage/usage_stats.h"
#include "engine/sessions/store/store.h"
#include "tests/session_log.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

constexpr int64_t kNow = 1'700'000'000'000;

// 10,000 sessions with a gigabyte of logs.
struct ManySessions {
    ManySessions();
    // Must stay above `store`, which is built from its path.
    const test::TempFolder home;
    sessions::SessionStore store{home.path()};
};
ManySessions::ManySessions() {
    std::vector<sessions::Record> records = {sessions::SessionCreated{.id = "a", .workspace = "/project"}};
    // One call a day going back from kNow, over three models. Those with i from 0 to 7 fall into
    // the week, whose first moment counts.
    for (int i = 0; i < 20; ++i) {
        records.push_back(sessions::Item{"tool_result", '"' + std::string(4600, 'x') + '"', {}, 1});
        records.push_back(test::item_of("model_call", ModelCallRecord{.at_ms = kNow - i * kUsageDayMs,
                                                                      .provider = "openrouter",
                                                                      .model = "m-" + std::to_string(i % 3),
                                                                      .input_tokens = 1000,
                                                                      .output_tokens = 20}));
    }
    // The same bytes serve for all sessions, because a session's id is taken from its folder.
    const std::string log = test::log_of(records, kNow);
    for (int i = 0; i < 10'000; ++i)
        home.write("sessions/v2/session-" + std::to_string(i) + "/log.jsonl", log);
}

// At first (0), and from then on.
void usage_of_many_sessions(benchmark::State& state) {
    static ManySessions all;
    const test::TempFolder& home = all.home;
    auto collect = [&] { return collect_usage_stats(all.store, home / "sums", kNow, Cancel::never()); };
    // Fills the file of sums before the clock starts.
    if (state.range(0) == 1) collect();
    for (auto _ : state) {
        if (state.range(0) == 0) std::filesystem::remove(home / "sums");
        benchmark::DoNotOptimize(collect());
    }
}
// Real time, because helper threads share the work and the main thread's CPU time would miss
// theirs.
BENCHMARK(usage_of_many_sessions)
    ->ArgName("known")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace zelk::background
