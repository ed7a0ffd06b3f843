/*
 * Measures what desktop control costs: how long one agent step takes, how soon the program's
 * window shows a picture, and how much CPU the overlay uses while its pointer moves. Each
 * benchmark opens its own DesktopRoom before it starts anything on that screen. The steps go
 * through use_desktop in this process; the other two benchmarks start a child and take its CPU
 * time from process_status. middle_of tells when a window has been drawn, by a change of one
 * pixel.
 */
#include <benchmark/benchmark.h>
#include <xcb/xcb.h>

#include <cstring>
#include <thread>

#include "app/desktop_control/computer_use.h"
#include "app/desktop_control/overlay.h"
#include "background/store/app_store.h"
#include "base/free_with.h"
#include "base/process/child.h"
#include "base/process/environment.h"
#include "base/process/identity.h"
#include "base/process/own_forms.h"
#include "tests/desktop_room/desktop_room.h"
#include "tests/process_memory.h"
#include "tests/program.h"

namespace zelk::app {
namespace {

// A 4K screen with a dialog; the worker runs already.
void desktop_step(benchmark::State& state, const char* step) {
    const test::TempFolder home;
    const test::TempEnvironment folder("ZELK_HOME", home.path().c_str());
    const test::DesktopRoom room(3840, 2160);
    const Child dialog = room.ask("A question");
    const auto input = json::Document::parse(step);
    const auto use = [&] { return use_desktop(input->root(), Cancel::never()).starts_with(R"({"ok":true)"); };
    bool worked = use();
    // use() stands before worked: the other way round, one failure would skip the later steps and
    // the loop would time nothing.
    for (auto _ : state) worked = use() && worked;
    if (!worked) state.SkipWithError("it failed");
    // Stops the workers while the room and the temporary folder still exist; both go at the
    // closing brace.
    stop_desktop_workers();
}
// Real time counts, since waiting for another process takes hardly any CPU time in this one.
#define STEP(name, json) \
    BENCHMARK_CAPTURE(desktop_step, name, json)->Unit(benchmark::kMillisecond)->UseRealTime()
STEP(inspect_state, R"({"action":"inspect_state"})");
STEP(click, R"({"action":"click","x":0.01,"y":0.01})");
STEP(screenshot, R"({"action":"screenshot"})");

// What the middle of the screen shows.
uint32_t middle_of(xcb_connection_t* server) {
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(server)).data;
    // One pixel is fetched, at (720, 450) on a screen of 1440 by 900. The reply comes from malloc,
    // so std::free releases it.
    const std::unique_ptr<xcb_get_image_reply_t, FreeWith<std::free>> picture(
        xcb_get_image_reply(server,
                            xcb_get_image(server, XCB_IMAGE_FORMAT_Z_PIXMAP, screen->root,
                                          static_cast<int16_t>(screen->width_in_pixels / 2),
                                          static_cast<int16_t>(screen->height_in_pixels / 2), 1, 1, ~0u),
                            nullptr));
    uint32_t pixel = 0;
    if (picture) std::memcpy(&pixel, xcb_get_image_data(picture.get()), sizeof pixel);
    // The top byte carries no colour and is cut off, so that two readings can be compared. Without
    // a reply the result is 0, the same as black.
    return pixel & 0xffffff;
}

// From the start of the process to its first picture; then what it takes while nobody touches it.
void window_opens(benchmark::State& state) {
    const test::DesktopRoom room(1440, 900);
    const std::unique_ptr<xcb_connection_t, FreeWith<xcb_disconnect>> server(xcb_connect(nullptr, nullptr));
    const test::Program zelk;
    (void)background::AppStore::open(zelk.home / ".zelk")->set_flag("onboarded", true);
    const Command command =
        zelk.command({"--gui"}, {"DISPLAY=" + std::string(environment_variable("DISPLAY"))});
    std::this_thread::sleep_for(std::chrono::seconds(1));  // openbox loses windows that come while it starts
    // Read once, before any window exists; each round compares with this value.
    const uint32_t empty = middle_of(server.get());
    for (auto _ : state) {
        auto window = Child::start(command);
        if (!window) return state.SkipWithError("it doesn't start");
        // Asks again without a pause, so that the time measured ends close to the first picture.
        // After 20 seconds the round counts as failed.
        for (const Deadline end = Deadline::in_ms(20'000); middle_of(server.get()) == empty;)
            if (end.passed()) return state.SkipWithError("it never shows");
        state.PauseTiming();
        std::this_thread::sleep_for(std::chrono::seconds(3));
        const auto cpu = [&] { return process_status(window->pid())->cpu_time; };
        const auto before = cpu();
        std::this_thread::sleep_for(std::chrono::seconds(1));
        // CPU seconds spent in about one second of sleep: 0.02 means 2 % of a core. Each round
        // overwrites both counters.
        state.counters["core_at_rest"] = std::chrono::duration<double>(cpu() - before).count();
        state.counters["MiB"] = test::memory_mib("Private_Dirty", window->pid());
        // Closing happens while the clock is paused. The window must be gone before the next
        // round, or its old picture would pass for a new one.
        window->stop(std::chrono::seconds(5));
        state.ResumeTiming();
    }
}
BENCHMARK(window_opens)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

// What is drawn over a 4K screen while the pointer moves there, as a share of a core.
void overlay_moves(benchmark::State& state) {
    const test::DesktopRoom room(3840, 2160);
    auto overlay =
        Child::start({.argv = {environment_variable("ZELK_PROGRAM").data(), std::string(kOverlayForm)},
                      .in = Command::Stream::pipe});
    if (!overlay) return state.SkipWithError("it doesn't start");
    const auto cpu = [&] { return process_status(overlay->pid())->cpu_time; };
    std::chrono::nanoseconds used{};
    double seconds = 0;
    for (auto _ : state) {
        const auto before = cpu();
        const auto began = std::chrono::steady_clock::now();
        for (const char* command :
             {R"({"op":"move","x":0.1,"y":0.1})", R"({"op":"move","x":0.9,"y":0.8})",
              R"({"op":"move","x":0.2,"y":0.7})", R"({"op":"click","x":0.5,"y":0.2})"}) {
            dprintf(overlay->in().get(), "%s\n", command);
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
        }
        // Summed over all rounds: four commands of half a second make about 2 seconds a round, and
        // 0.3 seconds of CPU in 6 would give 5 percent.
        used += cpu() - before;
        seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
    }
    state.counters["percent"] = 100 * std::chrono::duration<double>(used).count() / seconds;
}
BENCHMARK(overlay_moves)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(3);

}  // namespace
}  // namespace zelk::app
