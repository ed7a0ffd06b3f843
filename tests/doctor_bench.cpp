/*
 * Measures whole runs of the program for doctor and replay, and the report writer within this
 * process. Each benchmark prepares its data before the timed loop, so only the run or the call
 * counts. The runs go through one helper, which turns a failed run into an error of the benchmark.
 */
#include <benchmark/benchmark.h>

#include "engine/agent/diagnostics/report.h"
#include "engine/sessions/store/durable_session.h"
#include "engine/terminal/tape_format.h"
#include "tests/program.h"

namespace zelk {
namespace {

// Both a program that can't be run and one that ends badly count as failures, so the time of a
// broken run isn't taken for a result.
void run_once(benchmark::State& state, const Command& command) {
    for (auto _ : state)
        if (auto result = run(command, {}); !result || !result->end.ok()) state.SkipWithError("it failed");
}

void doctor_here(benchmark::State& state) {
    const test::Program zelk;
    run_once(state, zelk.command({"doctor", "install", "config", "skills", "themes"}));
}
// The work is done in a child process, whose CPU time the benchmark's own clock leaves out, so
// real time is used.
BENCHMARK(doctor_here)->Unit(benchmark::kMillisecond)->UseRealTime();

// 64 sessions with logs of 2.5 MB.
void doctor_sessions(benchmark::State& state) {
    const test::Program zelk;
    const auto store = std::make_shared<sessions::SessionStore>(zelk.home / ".zelk");
    // The quotes make it a JSON string. 1000 turns of 2500 characters give the 2.5 MB of one log,
    // and 64 logs come to about 160 MB.
    const std::string result = '"' + std::string(2500, 'x') + '"';
    for (int i = 0; i < 64; ++i) {
        auto session = sessions::DurableSession::create(store, {.workspace = zelk.home.path()});
        std::vector<sessions::Record> records;
        for (int turn = 0; turn < 1000; ++turn)
            records.insert(records.end(), {sessions::TurnStarted{}, sessions::Item{"user", "\"do it\""},
                                           sessions::Item{"tool_result", result}, sessions::TurnCommitted{}});
        // Returns before the loop, so an incomplete store isn't measured.
        if (!session->append(std::move(records))) return state.SkipWithError("not written");
    }
    run_once(state, zelk.command({"doctor", "sessions"}));
}
BENCHMARK(doctor_sessions)->Unit(benchmark::kMillisecond)->UseRealTime();

// With 8 MB of a conversation, the most that it has.
void write_report(benchmark::State& state) {
    agent::SessionFacts facts;
    std::string text;
    while (text.size() < 2000) text += "src/main.cpp:12: note: candidate expects 2 arguments, 1 provided\n";
    // The text stops at 31 lines of 65 bytes, which is 2015 bytes, and 4000 of them make about 8
    // MB.
    for (int i = 0; i < 4000; ++i) facts.transcript.push_back({"assistant", text, 0});
    // DoNotOptimize keeps the compiler from dropping a report that nobody reads.
    for (auto _ : state) benchmark::DoNotOptimize(agent::write_report(facts, {}));
}
BENCHMARK(write_report)->Unit(benchmark::kMillisecond)->UseRealTime();

void replay_tape(benchmark::State& state) {
    const test::Program zelk;
    std::string tape = terminal::tape_head({.columns = 120, .rows = 40, .epoch_ms = 0, .version = "1"});
    std::string text;
    while (text.size() < 4096) text += "\x1b[32mok\x1b[0m src/main.cpp:12: it is all as it should be\r\n";
    // The size is looked at before each record, so the tape ends a little above 64 MB. One text is
    // 74 lines of 56 bytes, 4144 in all, which makes some 15,000 records.
    while (tape.size() < 64'000'000)
        tape.append(terminal::tape_record_head({1, terminal::TapeKind::output, text})).append(text);
    zelk.home.write("tape", tape);
    run_once(state, zelk.command({"replay", zelk.home / "tape"}));
}
BENCHMARK(replay_tape)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zelk
