/*
 * Times the two waits a person notices: saving a folder's files before a prompt, and taking a
 * turn's changes back. Each benchmark sets ZELK_HOME to a temporary folder, goes through
 * record_turn_start as the program does, and reports an error in place of a time when a step
 * fails.
 */
#include <benchmark/benchmark.h>

#include "app/state/checkpoints/record_turn.h"
#include "app/state/checkpoints/restore.h"
#include "tests/large_repository.h"

namespace zelk::app {
namespace {

// What a prompt waits for in a repository of 90,000 files, of which that many have changed since the last
// one.
void FilesBeforeAPrompt(benchmark::State& state) {
    const auto& project = test::LargeRepository::get();
    const test::TempFolder home;
    const test::TempEnvironment environment("ZELK_HOME", (home / "zelk").c_str());
    auto capture = [&] {
        if (!record_turn_start(project.path(), Cancel())) state.SkipWithError("nothing is saved");
    };
    const auto began = std::chrono::steady_clock::now();
    capture();
    state.counters["very_first_ms"] =
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - began).count();
    // Again before the timing begins, so that the rounds find a store that already holds these
    // files. The cost of the first save is reported apart, as very_first_ms.
    capture();
    int round = 0;
    for (auto _ : state) {
        state.PauseTiming();
        ++round;
        project.change(static_cast<int>(state.range(0)), round);
        state.ResumeTiming();
        capture();
    }
}
BENCHMARK(FilesBeforeAPrompt)->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond)->UseRealTime();

void UndoOfAHundredFiles(benchmark::State& state) {
    const test::TempFolder project, home;
    const test::TempEnvironment environment("ZELK_HOME", (home / "zelk").c_str());
    auto write = [&](const char* text) {
        for (int i = 0; i < 100; ++i) project.write("f" + std::to_string(i), text);
    };
    write("before");
    const auto start = record_turn_start(project.path(), Cancel());
    write("after");
    auto record = record_turn_end({.folder = project.path(), .thread = "thread"}, start, Cancel());
    for (auto _ : state) {  // undo, redo, undo…
        auto outcome = restore_turn_files("thread", *record, RestoreMode::check, Cancel());
        auto* done = std::get_if<Restored>(&outcome);
        if (!done || !done->failed.empty()) return state.SkipWithError("nothing is taken back");
        // The new record says what the undo replaced. Without handing it on, each round would ask
        // for the same undo instead of going back and forth.
        record = done->record;
    }
}
BENCHMARK(UndoOfAHundredFiles)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk::app
