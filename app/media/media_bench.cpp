/*
 * Measures two costs of media in a conversation: the processor time a playing film takes, and the
 * time and memory that scrolling past many pictures takes. Each benchmark makes its own material
 * with ffmpeg in the task's home folder and is skipped with an error where that fails. It then
 * shows a conversation in a drawn window and moves that window's time on by hand, tick by tick.
 */
#include <benchmark/benchmark.h>

#include <ctime>
#include <thread>

#include "app/media/media_viewer.h"
#include "app/window/bench_window.h"
#include "tests/process_memory.h"

namespace zelk::app {
namespace {

// Processor time of the whole process with its threads, so decoding on other threads counts too.
double cpu_ms() { return double(std::clock()) * 1000 / CLOCKS_PER_SEC; }
// Options in `more` go between the input and the path, where ffmpeg applies them to the output.
bool make(const std::string& source, const std::string& path, std::vector<std::string> more = {}) {
    Command command{.argv = {"ffmpeg", "-y", "-v", "error", "-f", "lavfi", "-i", source}};
    command.argv.insert(command.argv.end(), more.begin(), more.end());
    command.argv.push_back(path);
    auto made = run(std::move(command), {.deadline = Deadline::in_ms(120'000)});
    return made && made->end.ok();
}

// A film of 1080p over a conversation: what we need of a core while it plays, without its painting.
void film_plays(benchmark::State& state) {
    DrawnWindow task;
    const std::string path = task.home / "film.mp4";
    if (!make("testsrc2=size=1920x1080:rate=30:duration=4", path, {"-c:v", "mpeg4", "-q:v", "4"}))
        return state.SkipWithError("no ffmpeg");
    task.show({UserMessage{"go on"}, AgentMessage{"Here it is."}});
    for (auto _ : state) {
        task.main.update([&](MainWindow& in, Cx& cx) { (void)open_in_viewer(in, cx, path); });
        const auto began = std::chrono::steady_clock::now();
        const double before = cpu_ms();
        int frames = 0;
        const void* last = nullptr;
        for (int tick = 1; tick <= 90; ++tick) {
            constexpr std::chrono::milliseconds kTick(33);
            // Counted from the start, so a late tick doesn't push back the ones after it. 90 ticks
            // of 33 ms are 2.97 s, less than the 4 s of the film.
            std::this_thread::sleep_until(began + tick * kTick);
            task.window->pass_time(kTick);
            const ui::Element* area = task.window->find("mv-video");
            const auto* shown =
                area && !area->children.empty() ? area->children[0].shows<ui::Picture>() : nullptr;
            // A frame counts when the address of its pixels differs from the last one seen; the
            // first picture counts too.
            if (shown && std::exchange(last, shown->image.pixels()) != shown->image.pixels()) ++frames;
        }
        const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - began;
        // Processor time over real time: 1500 ms spent in 3000 ms give 0.5, half a core.
        state.counters["core"] = (cpu_ms() - before) / took.count();
        state.counters["per_second"] = frames * 1000 / took.count();
    }
}
BENCHMARK(film_plays)->Iterations(1)->Unit(benchmark::kMillisecond);

// A step of the wheel through an answer with 200 pictures.
void wall_of_pictures_scrolls(benchmark::State& state) {
    DrawnWindow task;
    if (!make("mandelbrot=size=1600x1200:rate=10", task.home / "0.png", {"-frames:v", "1"}))
        return state.SkipWithError("no ffmpeg");
    std::string text;
    for (int i = 0; i < 200; ++i) {
        const std::string name = std::to_string(i) + ".png";
        // The same bytes under 200 names, so that nothing kept by path can serve two pictures.
        if (i > 0) task.home.write(name, task.home.read("0.png"));
        text += "![p](" + name + ")\n\n";
    }
    // Begins before the conversation is shown, so its pictures are in the sum.
    const test::MoreMemory taken;
    task.show({UserMessage{"go on"}, AgentMessage{text}});
    for (auto _ : state) {
        task.window->wheel({700, 400}, {0, 3});
        task.window->pass_time(std::chrono::milliseconds(16));
        state.PauseTiming();
        // Leaves 20 ms between steps, outside the measured time, for work that a step has set
        // going.
        const Deadline end = Deadline::in_ms(20);
        task.window->wait_for([&] { return end.passed(); });
        state.ResumeTiming();
    }
    state.counters["MiB"] = taken.mib();
}
BENCHMARK(wall_of_pictures_scrolls)->Iterations(200)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::app
