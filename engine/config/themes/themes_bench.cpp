/*
 * Times finding one theme by name and listing a folder of 500, with the files written to a
 * temporary ZELK_HOME before the clock runs.
 */
#include <benchmark/benchmark.h>

#include "engine/config/themes/find_theme.h"
#include "tests/temp_folder.h"

namespace zelk::config::themes {
namespace {

// A person's theme, which each start reads; all of 500, at first (0) and when none has changed (1).
struct ManyThemes {
    // The members are set up before this body runs, and state takes its path from home, so home
    // must be declared first.
    ManyThemes() {
        for (int i = 0; i < 500; ++i) {
            std::string text = R"({"type":"dark","colors":{)";
            for (const Slot& slot : all_slots())
                if (!slot.code)
                    text += (text.back() == '{' ? "\"" : ",\"") + std::string(slot.key) + R"(":"#a0b0c0")";
            home.write("themes/theme-" + std::to_string(i) + ".json", text + "}}");
        }
    }
    const test::TempFolder home;
    const test::TempEnvironment state{"ZELK_HOME", home.path().c_str()};
};

void read_a_theme(benchmark::State& state) {
    const ManyThemes themes;
    for (auto _ : state) benchmark::DoNotOptimize(find_theme("theme-7", false));
}
BENCHMARK(read_a_theme)->Unit(benchmark::kMicrosecond);

void list_500_themes(benchmark::State& state) {
    const ManyThemes themes;
    // Made outside the timed loop and never replaced, so with 1 each round compares the same
    // unchanged files, and with 0 each round starts from nothing.
    const Catalogue known = state.range(0) ? list_themes() : Catalogue();
    for (auto _ : state)
        if (list_themes(known).themes.size() < 500) state.SkipWithError("not listed");
}
BENCHMARK(list_500_themes)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::config::themes
