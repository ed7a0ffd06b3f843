#include <benchmark/benchmark.h>

#include "app/config/language.h"
#include "app/window/bench_window.h"

namespace zelk::app {
namespace {

void show_page(OpenedWindow& opened, std::string_view page) {
    opened.main.update([&](MainWindow& in, Cx& cx) {
        in.app.page_over = {Page::Kind::settings, std::string(page)};
        cx.notify();
    });
    opened.window->pass_time(kFrame);
}

// From the click to the page's first frame: the one with sixty providers, and a short one.
void settings_page_opens(benchmark::State& state) {
    OpenedWindow opened;
    for (auto _ : state) {
        show_page(opened, kProvidersPage);
        show_page(opened, "general");
    }
}
BENCHMARK(settings_page_opens)->Unit(benchmark::kMillisecond)->Iterations(50);

// All texts in another language, and a page drawn with them.
void language_changes(benchmark::State& state) {
    OpenedWindow opened;
    show_page(opened, "general");
    for (auto _ : state)
        for (std::string_view code : {"de", "en"}) {
            (void)opened.store->set_text("language", code);
            use_chosen_language(*opened.store);
            show_page(opened, "general");
        }
}
BENCHMARK(language_changes)->Unit(benchmark::kMillisecond)->Iterations(50);

}  // namespace
}  // namespace zelk::app
