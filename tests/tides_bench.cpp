/*
 * Measures how long `zelk tides serve` takes from its start to the first question to the model.
 * The model's handler notes the time and raises a flag; the loop waits for the flag, reports the
 * difference and ends the scheduler before the next round.
 */
#include <benchmark/benchmark.h>
#include <signal.h>

#include <atomic>
#include <chrono>

#include "base/sync/deadline.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

using Clock = std::chrono::steady_clock;

// From the start of a scheduler that finds a tide due until its model is asked.
void tide_is_due(benchmark::State& state) {
    std::atomic<bool> asked = false;
    std::atomic<Clock::time_point> at;
    test::ModelServer model([&](const test::ModelRequest& request) {
        at = Clock::now();
        // Set after `at`, so that whoever sees the flag finds a time there.
        asked = true;
        return test::tiny_model(request);
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"));
    for (auto _ : state) {
        test::plan_tide(zelk.home, 1);
        asked = false;
        const auto begun = Clock::now();
        auto scheduler = Child::start(zelk.command({"tides", "serve"}));
        while (!asked) Cancel::never().wait(Deadline::in_ms(1));
        // The end was taken in the handler, so the millisecond steps of the waiting loop don't add
        // to the result.
        state.SetIterationTime(std::chrono::duration<double>(at.load() - begun).count());
        ::kill(scheduler->pid(), SIGTERM);
        (void)scheduler->wait(Deadline::in_ms(10'000));
    }
}
BENCHMARK(tide_is_due)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(20);

}  // namespace
}  // namespace zelk
