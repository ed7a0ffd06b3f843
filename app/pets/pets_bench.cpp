#include <benchmark/benchmark.h>

#include <ctime>
#include <thread>

#include "app/assets/assets.h"
#include "app/pets/animation.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds;

// What a pet takes of a core with its painting, while it blinks now and then (0) and while it works (1).
void pet_stands_on_the_desktop(benchmark::State& state) {
    constexpr float kWidth = 128, kHeight = 96;
    constexpr milliseconds kTick(20), kLong(5'000);
    auto application = *ui::Application::start({.headless = true, .asset = asset});
    PetAnimation animation;
    const PetMood mood = state.range(0) ? PetMood::working : PetMood::idle;
    auto window = application->open({.width = kWidth, .height = kHeight}, [&](const ui::Context& cx) {
        animation.play({.look = "zelk", .mood = mood, .held = false, .moves = true, .pixels = 110}, cx,
                       [] {});
        return ui::row().full().child(ui::picture(animation.shown()).size(kHeight, kHeight));
    });
    window->wait_for([&] { return static_cast<bool>(animation.shown()); });
    for (auto _ : state) {
        const auto began = std::chrono::steady_clock::now();
        const std::clock_t before = std::clock();
        const void* last = nullptr;
        for (milliseconds time = kTick; time <= kLong; time += kTick) {
            std::this_thread::sleep_until(began + time);
            window->pass_time(kTick);
            if (std::exchange(last, animation.shown().pixels()) != animation.shown().pixels())
                benchmark::DoNotOptimize(window->picture());
        }
        state.counters["core"] = double(std::clock() - before) / CLOCKS_PER_SEC * 1000 / kLong.count();
    }
}
BENCHMARK(pet_stands_on_the_desktop)->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::app
