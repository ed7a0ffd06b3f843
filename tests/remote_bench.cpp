/*
 * Measures what a sandbox adds to a command: with nothing or ten files changed, with a first push
 * of half a gibibyte, for the bare start of the runner, and for output on its way back. Where a
 * command's way is measured, the time runs from the start of the runner to a request that the test
 * platform noted, so those benchmarks set their iteration time by hand.
 */
#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>

#include "tests/large_repository.h"
#include "tests/process_memory.h"
#include "tests/sandbox_platform/sandbox_platform.h"

namespace zelk {
namespace {

using Clock = std::chrono::steady_clock;

double seconds(Clock::duration time) { return std::chrono::duration<double>(time).count(); }

// Runs the command and answers how long it was on its way: until the platform was asked to run it.
double way_of_a_command(const test::SandboxPlatform& platform, const Command& command,
                        benchmark::State& state) {
    const auto begun = Clock::now();
    const auto done = run(command, {});
    if (!done || !done->end.ok()) state.SkipWithError(done ? done->err.c_str() : "no runner");
    // Requests of earlier runs may still be in the list, so those before the start don't count.
    // The first command request behind it ends the time; how long the command itself takes stays
    // out.
    for (const auto& seen : platform.seen())
        if (seen.what.ends_with("/cmd") && seen.at > begun) return seconds(seen.at - begun);
    return 0;
}

void remote_command(benchmark::State& state, int changed) {
    const auto& project = test::LargeRepository::get();
    test::SandboxPlatform platform(project.path());
    const test::Program zelk;
    const auto command =
        test::remote_command(platform, zelk, test::runner_order(platform, zelk, project.path()), "true");
    // Two runs outside the measurement, as what the first has to set up and send would hide the
    // cost of a later one.
    for (int i = 0; i < 2; ++i) (void)way_of_a_command(platform, command, state);
    for (int round = 0; auto _ : state) {
        if (changed) project.change(changed, ++round);
        // Cleared before the run, so that the counter below holds the requests of this round
        // alone.
        platform.forget_seen();
        state.SetIterationTime(way_of_a_command(platform, command, state));
        state.counters["requests"] = static_cast<double>(platform.seen().size());
    }
}
BENCHMARK_CAPTURE(remote_command, nothing_changed, 0)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime()
    ->Iterations(5);
BENCHMARK_CAPTURE(remote_command, ten_changed, 10)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime()
    ->Iterations(5);

// With no order to carry out, what remains is the time that the process takes to start and end.
void runner_starts(benchmark::State& state) {
    const test::Program zelk;
    for (auto _ : state) benchmark::DoNotOptimize(zelk.run({"__zelk_runner__"}));
}
BENCHMARK(runner_starts)->Unit(benchmark::kMillisecond)->UseRealTime();

// Half a gibibyte that is as hard to pack as code is.
void first_push(benchmark::State& state) {
    const test::TempFolder project;
    std::string text;
    // Grows one text to 4 MiB. 127 files of it make 508 MiB, and the number in front of each makes
    // them differ.
    for (unsigned i = 0; text.size() < 4 << 20; ++i)
        text += fmt::format("    if (value_{} != {}) return fail(\"{:x}\");\n", i * 7919 % 1000, i,
                            i * 2654435761u);
    for (int i = 0; i < 127; ++i) project.write(fmt::format("part{}", i), fmt::format("{}", i) + text);
    test::SandboxPlatform platform(project.path());
    for (auto _ : state) {
        // A new program in the loop brings a home of its own, with no record of files already
        // sent.
        const test::Program zelk;
        const auto command = test::remote_command(
            platform, zelk, test::runner_order(platform, zelk, project.path()), "sleep 0.2");
        const auto begun = Clock::now();
        state.counters["MiB"] = test::most_mib_of(command);
        bool sends = false;  // before that, commands make the sandbox ready
        for (const auto& seen : platform.seen()) {
            sends |= seen.what.ends_with("/fs/write");
            if (!sends || !seen.what.ends_with("/cmd")) continue;
            state.SetIterationTime(seconds(seen.at - begun));
            break;
        }
    }
}
BENCHMARK(first_push)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);

// From the moment when the command prints something until the runner has printed it.
void output_arrives(benchmark::State& state) {
    const test::TempFolder project;
    test::SandboxPlatform platform(project.path());
    const test::Program zelk;
    auto child =
        Child::start(test::remote_command(platform, zelk, test::runner_order(platform, zelk, project.path()),
                                          "while sleep 0.01; do date +%s%N; done"));
    for (auto _ : state) {
        char room[256]{};
        // One byte of the zeroed room stays free, so that the text ends in a null for atoll.
        if (!child || read(child->out().get(), room, sizeof room - 1) <= 0)
            return state.SkipWithError("no output");
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        // The command prints nanoseconds since the epoch, by the same machine's clock. A line
        // printed 3,000,000 ns ago gives 0.003 s; if one read brought several lines, the first
        // counts.
        state.SetIterationTime(static_cast<double>(std::chrono::nanoseconds(now).count() - std::atoll(room)) /
                               1e9);
    }
}
BENCHMARK(output_arrives)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(100);

}  // namespace
}  // namespace zelk
