/*
 * Measures how fast one screen takes in about a megabyte of plain lines, and how long it takes to
 * store a screen with coloured rows.
 */
#include <benchmark/benchmark.h>

#include "engine/terminal/vt/screen_codec.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::terminal {
namespace {

void feed_text(benchmark::State& state) {
    std::string text;
    while (text.size() < 1 << 20) text += "The quick brown fox jumps over the lazy dog, again and again.\r\n";
    VtScreen screen;
    for (auto _ : state) screen.feed(text);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * static_cast<int64_t>(text.size()));
}
BENCHMARK(feed_text);

void store_a_screen(benchmark::State& state) {
    VtScreen screen;
    // i % 8 goes through the colours 30 to 37 three times, so neighbouring rows differ in style.
    for (int i = 0; i < 24; ++i)
        screen.feed("\x1b[3" + std::to_string(i % 8) + "mcolour " + std::string(60, 'x') + "\r\n");
    for (auto _ : state) benchmark::DoNotOptimize(store_screen(screen));
}
BENCHMARK(store_a_screen);

}  // namespace
}  // namespace zelk::terminal
