/*
 * Times two steps that people would notice: showing kept usage, file reading and summing included,
 * and shortening a request of a megabyte. The first fills a temporary home and then reads it back
 * through known_usage(); the second works on a new copy in each round.
 */
#include <benchmark/benchmark.h>

#include "base/sync/deadline.h"
#include "engine/config/settings.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/account/usage_cache.h"
#include "engine/providers/account/usage_report.h"
#include "engine/providers/gateway/body.h"
#include "tests/temp_folder.h"

namespace zelk::providers {
namespace {

// What a panel shows when it opens, of a month with 200 models: under a millisecond.
void show_kept_usage(benchmark::State& state) {
    test::TempFolder folder;
    test::TempEnvironment home("ZELK_HOME", (folder / "home").c_str()), key("SORVANE_API_KEY", "key"),
        gateway("ZELK_GATEWAY_BASE_URL", "http://127.0.0.1:9");
    // Must be the credential that known_usage() resolves from the environment above, or the kept
    // figures are looked up under another key.
    const auto account = account_key({.source = CredentialSource::sorvane_api_key, .token = Secret("key")});
    KeptUsage usage{
        .fetched_at_ms = wall_ms(), .finished = KeptUsage::Days(), .today = wall_ms() / 86'400'000};
    for (int i = 0; i < 200; ++i)
        usage.so_far.push_back({"maker/model-" + std::to_string(i), {.requests = 5, .input = 123'456}});
    usage.finished = {usage.today, usage.so_far, usage.so_far};
    if (!keep_usage(*account, usage, Cancel::never())) return state.SkipWithError("not kept");
    // Ready also means fresh: the usage was stamped just before, and after a minute the status
    // would be fetching.
    for (auto _ : state)
        if (known_usage({}, {}).status != UsageSnapshot::Status::ready) state.SkipWithError("not known");
}
BENCHMARK(show_kept_usage)->Unit(benchmark::kMicrosecond);

// Before a request of a megabyte is kept to be sent again.
void prepare_to_keep_warm(benchmark::State& state) {
    const std::string body =
        R"({"prompt":")" + std::string(1 << 20, 'x') + R"(","maxOutputTokens":32000,"reasoning":"high"})";
    for (auto _ : state) {
        // The copy is made with the clock stopped, so only ask_for_one_token() is measured.
        state.PauseTiming();
        std::string copy = body;
        state.ResumeTiming();
        ask_for_one_token(copy, true);
        benchmark::DoNotOptimize(copy);
    }
}
BENCHMARK(prepare_to_keep_warm)->Unit(benchmark::kMicrosecond)->Iterations(2000);

}  // namespace
}  // namespace zelk::providers
