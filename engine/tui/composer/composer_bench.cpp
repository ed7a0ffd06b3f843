#include <benchmark/benchmark.h>

#include "engine/tui/composer/composer.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/render/theme.h"

using namespace zelk::tui;

// A key until its character stands in the rows to draw, in a text of so many bytes.
static void type_a_character(benchmark::State& state) {
    Composer composer;
    std::string text;
    while (text.size() < static_cast<size_t>(state.range(0))) text += "some words of a line, and then more\n";
    composer.set_text(text);
    KeyDecoder decoder;
    static const Theme theme{};
    for (int i = 0; i < 30; i++) composer.key(decoder.read("\x1b[A").at(0));
    composer.view(80, 12, theme);
    for (auto _ : state) {
        for (std::string_view bytes : {"x", "\x7f"}) {
            for (const Key& key : decoder.read(bytes)) composer.key(key);
            benchmark::DoNotOptimize(composer.view(80, 12, theme));
        }
    }
}
BENCHMARK(type_a_character)->Arg(100)->Arg(1 << 20);
