/*
 * Times how long the list behind a $ takes to follow a key, from the bytes read to the rows drawn,
 * with 1000 skills.
 */
#include <benchmark/benchmark.h>

#include "engine/tui/composer/composer.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/skills/skill_menu.h"

using namespace zelk;

// A key until the list behind the $ shows what it means, with so many skills.
static void type_a_skill(benchmark::State& state) {
    extensions::Skills skills;
    for (int64_t i = 0; i < state.range(0); ++i)
        skills.all.push_back({.name = "skill-" + std::to_string(i),
                              .description = "Reviews a change of kind " + std::to_string(i % 50) +
                                             ", and says what is wrong with it, what is missing and why",
                              .location = "skill:0:0/" + std::to_string(i)});
    const auto catalog = std::make_shared<extensions::SkillCatalog>(std::move(skills));
    tui::SkillMenu menu({.catalog = [&] { return catalog; }});
    tui::Composer composer;
    tui::KeyDecoder decoder;
    static const tui::Theme theme{};
    auto type = [&](std::string_view bytes) {
        for (const tui::Key& key : decoder.read(bytes)) composer.key(key);
        menu.update(composer);
        // Without this the compiler may drop the rows, as nothing reads them.
        benchmark::DoNotOptimize(menu.view(80, 8, theme));
    };
    // Typed before the timed loop, so that this first search isn't counted.
    type("$rev");
    for (auto _ : state) {
        type("i");
        // The byte that terminals send for backspace: it takes the "i" away again, so each round
        // starts from "$rev".
        type("\x7f");
    }
}
BENCHMARK(type_a_skill)->Arg(1000)->Unit(benchmark::kMicrosecond);
