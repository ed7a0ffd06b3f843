#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <signal.h>

#include <atomic>
#include <chrono>
#include <cstdio>

#include "base/files/file.h"
#include "base/sync/deadline.h"
#include "tests/model_server/model_server.h"
#include "tests/prepared_home.h"
#include "tests/program.h"

namespace zelk {
namespace {

using Clock = std::chrono::steady_clock;

void plan(const test::Program& zelk, int64_t next_run_ms) {
    zelk.home.write(".zelk/monitors/tides.json",
                    fmt::format(R"({{"next_id":2,"monitors":[{{"id":"tide-1","label":"brief","every":"30d",)"
                                R"("prompt":"hello","next_run_ms":{},"workspace":"{}"}}]}})",
                                next_run_ms, zelk.home.path()));
}

// From the start of a scheduler that finds a tide due until its model is asked.
void tide_is_due(benchmark::State& state) {
    std::atomic<bool> asked = false;
    std::atomic<Clock::time_point> at;
    test::ModelServer model([&](const test::ModelRequest& request) {
        at = Clock::now();
        asked = true;
        return test::tiny_model(request);
    });
    test::Program zelk;
    use_model(zelk.home, model.url("/v1"));
    for (auto _ : state) {
        plan(zelk, 1);
        asked = false;
        const auto begun = Clock::now();
        auto scheduler = Child::start(zelk.command({"tides", "serve"}));
        while (!asked) (void)wait_for_fd(-1, 0, Deadline::in_ms(1), Cancel::never());
        state.SetIterationTime(std::chrono::duration<double>(at.load() - begun).count());
        ::kill(scheduler->pid(), SIGTERM);
        (void)scheduler->wait(Deadline::in_ms(10'000));
    }
}
BENCHMARK(tide_is_due)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(20);

// What a scheduler takes while nothing is due: its memory that nobody shares, and what one look costs. The
// time is that of 40 seconds, in which it looks twice.
void scheduler_rests(benchmark::State& state) {
    test::Program zelk;
    plan(zelk, wall_ms() + 86'400'000);
    auto scheduler = Child::start(zelk.command({"tides", "serve"}));
    const std::string process = fmt::format("/proc/{}/", scheduler->pid());
    auto run_ns = [&] {
        long long ns = 0;
        (void)std::sscanf(read_file(process + "schedstat", 1 << 12).value_or("").c_str(), "%lld", &ns);
        return static_cast<double>(ns);
    };
    auto wait = [](int64_t ms) { (void)wait_for_fd(-1, 0, Deadline::in_ms(ms), Cancel::never()); };
    wait(5'000);
    for (auto _ : state) {
        const double before = run_ns();
        wait(40'000);
        state.counters["us_for_each_look"] = (run_ns() - before) / 2 / 1000;
        const std::string memory = read_file(process + "smaps_rollup", 1 << 16).value_or("");
        long long kib = 0;
        if (const size_t line = memory.find("Private_Dirty:"); line != memory.npos)
            (void)std::sscanf(memory.c_str() + line, "Private_Dirty: %lld", &kib);
        state.counters["private_KiB"] = static_cast<double>(kib);
    }
    ::kill(scheduler->pid(), SIGTERM);
    (void)scheduler->wait(Deadline::in_ms(10'000));
}
BENCHMARK(scheduler_rests)->Unit(benchmark::kSecond)->UseRealTime()->Iterations(1);

}  // namespace
}  // namespace zelk
