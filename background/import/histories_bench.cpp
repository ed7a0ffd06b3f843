/*
 * Measures how long it takes to read a home folder of a hundred session files, from finding them
 * to the finished turns.
 */
#include <benchmark/benchmark.h>

#include "background/import/histories.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

// 100 MB as agents leave them: mostly what tools answered. A gigabyte takes ten times as long, and no more
// memory.
void reads_histories(benchmark::State& state) {
    const test::TempFolder home;
    // The reader finds its files through the home folder, so HOME has to point to the temporary
    // one before anything is read.
    const test::TempEnvironment variable("HOME", home.path().c_str());
    const std::string
        question = R"({"type":"user","message":{"role":"user","content":"What is this?"}})"
                   "\n",
        answer = R"({"type":"assistant","message":{"content":[{"type":"text","text":"Some words."}]}})"
                 "\n",
        result = R"({"type":"user","message":{"content":[{"type":"tool_result","content":")" +
                 std::string(12'000, 'x') + "\"}]}}\n";
    // Each round adds about 12 kB, nearly all of it a tool result that is parsed and then left out
    // of the turns.
    std::string text;
    while (text.size() < 1 << 20) text.append(question).append(answer).append(result);
    // A hundred files stay below the 200 that are read for this source, so all of them count. They
    // are written before the timed loop.
    for (int i = 0; i < 100; ++i) home.write(".claude/projects/p/" + std::to_string(i) + ".jsonl", text);
    size_t found = 0;
    for (auto _ : state)
        read_histories(*history_source("claude"), {},
                       {.conversation = [&](const History& history) { found += history.turns.size(); },
                        .project = [](const std::string&) {}},
                       Cancel::never());
    // Keeps a run that found no files from passing as a very fast one.
    if (!found) state.SkipWithError("nothing was read");
}
BENCHMARK(reads_histories)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::background
