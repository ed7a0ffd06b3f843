#include <benchmark/benchmark.h>

#include "engine/tui/commands/model_lists.h"
#include "engine/tui/input/key_decoder.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"

using namespace zelk;

namespace {

constexpr tui::Layer::Room kRoom{.columns = 80, .rows = 20, .terminal = {}};

tui::Menu menu_of(const std::vector<providers::ModelInfo>& models) {
    return {"Models", tui::model_list(models, models.back().id, {}), [](auto&) {}};
}

std::vector<providers::ModelInfo> many_models(int64_t count) {
    std::vector<providers::ModelInfo> models(static_cast<size_t>(count));
    for (size_t i = 0; i < models.size(); ++i)
        models[i].id = "maker-" + std::to_string(i % 40) + "/model-" + std::to_string(i) + "-preview";
    return models;
}

void open_models(benchmark::State& state) {
    static const tui::Theme theme{};
    const auto models = many_models(state.range(0));
    for (auto _ : state) {
        tui::Menu menu = menu_of(models);
        benchmark::DoNotOptimize(menu.view(kRoom, theme));
    }
}
BENCHMARK(open_models)->Arg(300)->Arg(10'000)->Unit(benchmark::kMicrosecond);

// A key until the list shows what it means.
void search_models(benchmark::State& state) {
    static const tui::Theme theme{};
    tui::Menu menu = menu_of(many_models(state.range(0)));
    tui::KeyDecoder decoder;
    auto type = [&](std::string_view bytes) {
        for (const tui::Key& key : decoder.read(bytes)) menu.key(key);
        benchmark::DoNotOptimize(menu.view(kRoom, theme));
    };
    type("mod");
    for (auto _ : state) {
        type("e");
        type("\x1b[B");
        type("\x7f");
        type("\x1b[A");
    }
    state.SetItemsProcessed(state.iterations() * 4);
}
BENCHMARK(search_models)->Arg(300)->Arg(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
