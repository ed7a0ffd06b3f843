/*
 * Measures the time from a click on a page until a newer picture of it is there for the window to
 * show. A headless window draws one page whose body takes another colour with each click. Waiting
 * for the load and for a first picture comes before the timed loop, so the start of the browser
 * isn't counted.
 */
#include <benchmark/benchmark.h>

#include "app/browser/browser.h"
#include "app/browser/chromium.h"
#include "app/browser/film_page.h"
#include "app/browser/page_view.h"
#include "tests/temp_folder.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

// What the window's view draws from; the benchmark clicks on the same page through it.
struct Shown {
    std::shared_ptr<BrowserPage> page;
};

// From a click until the window has painted what came of it: the browser's own work is most of that.
void page_click_shows(benchmark::State& state) {
    const test::TempFolder home;
    const test::TempEnvironment folder("ZELK_HOME", home.path().c_str());
    Browser browser(find_chromium());
    if (browser.program().empty()) return state.SkipWithError("needs Chromium");
    auto application = *ui::Application::start({.headless = true});
    auto shown = ui::Entity<Shown>::make();
    shown.cell().value.page = browser.open(Reach::nothing);
    auto window = application->open({.width = 600, .height = 900},
                                    ui::view_of<Shown>(shown, [](Shown& in, ui::Cx<Shown>& cx) {
                                        return ui::row().full().child(page_view(cx, in.page, "page"));
                                    }));
    BrowserPage& page = *shown.cell().value.page;
    page.open(file_address(home.write("a.html",
                                      "<body style='margin:0;height:900px' onclick='this.style.background="
                                      "`hsl(${n++*40} 90% 50%)`'><script>n=0</script>")));
    (void)page.loaded(Deadline::in_ms(20'000), Cancel::never());
    window->wait_for([&] { return bool(page.now()->picture); });
    for (auto _ : state) {
        // Noted before the click, so a picture that comes at once is still seen as newer. The hue
        // moves by 40 degrees a click, 0, 40, 80 and so on, so two neighbouring pictures differ.
        const uint64_t before = page.now()->pictures;
        page.click(300, 300);
        window->wait_for([&] { return page.now()->pictures > before; });
    }
    // The window goes first, since its view draws from the entity, and then the entity lets go of
    // the page while the browser still stands.
    window.reset();
    shown = {};
}
BENCHMARK(page_click_shows)->Unit(benchmark::kMillisecond)->Iterations(60)->UseRealTime();

}  // namespace
}  // namespace zelk::app
