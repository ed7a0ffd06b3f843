#include <benchmark/benchmark.h>

#include "app/assets/assets.h"
#include "app/config/language.h"
#include "app/settings/providers_page.h"
#include "app/window/root_view.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

struct SettingsWindow {
    SettingsWindow() {
        use_carried_fonts();
        main.update([&](MainWindow& in, Cx&) {
            in.store = store.get();
            in.memory.of<SettingsMemory>().ready = true;
        });
        window = application->open({}, ui::view_of(main, root_view));
        window->pass_time(std::chrono::milliseconds(500));
    }
    ~SettingsWindow() {
        window.reset();
        main = {};
    }
    void show(std::string_view page) {
        main.update([&](MainWindow& in, Cx& cx) {
            in.app.page_over = {Page::Kind::settings, std::string(page)};
            cx.notify();
        });
        window->pass_time(std::chrono::milliseconds(16));
    }

    std::unique_ptr<ui::Application> application =
        *ui::Application::start({.headless = true, .asset = asset});
    std::unique_ptr<background::AppStore> store = background::AppStore::open("/nowhere");
    ui::Entity<MainWindow> main = ui::Entity<MainWindow>::make();
    std::shared_ptr<ui::Window> window;
};

// From the click to the page's first frame: the one with sixty providers, and a short one.
void settings_page_opens(benchmark::State& state) {
    SettingsWindow settings;
    for (auto _ : state) {
        settings.show(kProvidersPage);
        settings.show("general");
    }
}
BENCHMARK(settings_page_opens)->Unit(benchmark::kMillisecond)->Iterations(50);

// All texts in another language, and a page drawn with them.
void language_changes(benchmark::State& state) {
    SettingsWindow settings;
    settings.show("general");
    for (auto _ : state)
        for (std::string_view code : {"de", "en"}) {
            (void)settings.store->set_text("language", code);
            use_chosen_language(*settings.store);
            settings.show("general");
        }
}
BENCHMARK(language_changes)->Unit(benchmark::kMillisecond)->Iterations(50);

}  // namespace
}  // namespace zelk::app
