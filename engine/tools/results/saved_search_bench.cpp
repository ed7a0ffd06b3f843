/*
 * Times one search with two queries per round over a session of 1,000 saved records. The session
 * is made under a temporary ZELK_HOME and filled before the timed loop, so that only the searching
 * is measured.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>

#include "engine/tools/results/saved_search.h"
#include "tests/temp_folder.h"

namespace zelk::tools {
namespace {

// 20 MiB of text that compactions have put away, in 1,000 records.
void search_saved_records(benchmark::State& state) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", home.path().c_str());
    auto session = sessions::OpenSession::create_or_open({.workspace = "/work"}).value();
    if (!session->begin_turn({.text = "hello"}, false)) std::abort();
    // The fixed seed makes the same text on each run.
    std::mt19937 random(1);
    std::vector<std::pair<std::string, std::string>> records;
    for (int i = 1; i <= 1000; ++i) {
        std::string text = "T" + std::to_string(i) + ": shell\n";
        // Words have 2 to 9 letters. The smaller of two draws favours the front of the letters:
        // `e` comes up 23 times in 144, `u` once.
        while (text.size() < 20 << 10) {
            for (unsigned length = random() % 8 + 2; length; --length)
                text += "etaoinsrhdlu"[std::min(random() % 12, random() % 12)];
            text += "    .(),;=\n"[random() % 11];
        }
        records.emplace_back("compacted-T" + std::to_string(i) + ".txt", std::move(text));
    }
    if (!session->save_records(records)) std::abort();
    for (auto _ : state)
        if (!search_saved({"the needle", "tests that fail"}, *session)) std::abort();
}
BENCHMARK(search_saved_records)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::tools
