#include <benchmark/benchmark.h>

#include <ctime>
#include <thread>

#include "app/pets/animation.h"
#include "app/window/bench_window.h"
#include "base/process/heap.h"
#include "ui/paint/painter.h"
#include "ui/paint/raster_qt.h"
#include "ui/window/scene.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds;

constexpr milliseconds kFirstRound(6'000);  // in which the pictures are made

// The share of a core that goes while time passes in the window, and `draw` runs again and again.
template <typename Draw>
double core_share(ui::Window& window, milliseconds time, Draw draw) {
    constexpr milliseconds kTick(20);
    const auto began = std::chrono::steady_clock::now();
    const std::clock_t before = std::clock();
    for (milliseconds passed = kTick; passed <= time; passed += kTick) {
        std::this_thread::sleep_until(began + passed);
        window.pass_time(kTick);
        draw();
    }
    return double(std::clock() - before) / CLOCKS_PER_SEC * 1000 / static_cast<double>(time.count());
}

// What a pet takes of a core with its painting, while it blinks now and then (0) and while it works (1).
void pet_stands_on_the_desktop(benchmark::State& state) {
    constexpr float kWidth = 128, kHeight = 96;
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    PetAnimation animation;
    const PetMood mood = state.range(0) ? PetMood::working : PetMood::idle;
    auto window = application->open({.width = kWidth, .height = kHeight}, [&](const ui::Context& cx) {
        animation.play({.look = "zelk", .mood = mood, .held = false, .moves = true, .pixels = 110}, cx,
                       [] {});
        return ui::row().full().child(ui::picture(animation.shown()).size(kHeight, kHeight));
    });
    window->wait_for([&] { return static_cast<bool>(animation.shown()); });
    const void* last = nullptr;
    const auto draw = [&] {
        if (std::exchange(last, animation.shown().pixels()) != animation.shown().pixels())
            benchmark::DoNotOptimize(window->picture());
    };
    core_share(*window, kFirstRound, draw);
    for (auto _ : state) state.counters["core"] = core_share(*window, milliseconds(5'000), draw);
}
BENCHMARK(pet_stands_on_the_desktop)->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

// The same of the start page, once its character has waved. The processor paints what changed, as it does on
// most screens.
void start_page_is_looked_at(benchmark::State& state) {
    give_back_what_is_freed();  // as the program does
    OpenedWindow opened;
    ui::Window& window = *opened.window;
    QImage screen(static_cast<int>(window.width()), static_cast<int>(window.height()),
                  QImage::Format_ARGB32_Premultiplied);
    ui::Canvas shown;
    int tick = 0;
    const auto draw = [&] {
        if (++tick % 4 != 0) return;  // as often as the character moves
        const ui::Canvas& canvas = window.scene().frame();
        ui::paint(canvas, screen, 1, ui::changes(shown, canvas));
        shown = canvas;
    };
    core_share(window, kFirstRound, draw);
    for (auto _ : state) state.counters["core"] = core_share(window, milliseconds(9'000), draw);
}
BENCHMARK(start_page_is_looked_at)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::app
