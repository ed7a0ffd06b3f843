#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <fstream>
#include <thread>

#include "app/assets/assets.h"
#include "app/chat/chat_memory.h"
#include "app/media/media_viewer.h"
#include "app/media/video_frames.h"
#include "app/settings/providers_page.h"
#include "app/window/root_view.h"
#include "tests/temp_folder.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

double cpu_ms() {
    rusage used{};
    ::getrusage(RUSAGE_SELF, &used);
    return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec) * 1000 +
           double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1000;
}
double resident_mb() {
    std::ifstream file("/proc/self/statm");
    double all = 0, resident = 0;
    file >> all >> resident;
    return resident * 4096 / (1 << 20);
}
bool make(const std::string& source, const std::string& path, std::vector<std::string> more = {}) {
    Command command{.argv = {"ffmpeg", "-y", "-v", "error", "-f", "lavfi", "-i", source}};
    command.argv.insert(command.argv.end(), more.begin(), more.end());
    command.argv.push_back(path);
    auto made = run(std::move(command), {.deadline = Deadline::in_ms(120'000)});
    return made && made->end.ok();
}

struct OneTask {
    OneTask() {
        use_carried_fonts();
        application = *ui::Application::start({.headless = true, .asset = asset});
        window = application->open({}, ui::view_of(main, root_view));
    }
    ~OneTask() {
        window.reset();
        main = {};
    }
    void show(std::vector<TranscriptItem> items) {
        main.update([&](MainWindow& in, Cx& cx) {
            in.store = store.get();
            in.memory.of<SettingsMemory>().ready = true;
            ThreadState thread{.id = "t", .folder = home.path(), .title = "T", .loaded = true};
            thread.items = std::move(items);
            in.app.current_thread_id = "t";
            in.app.threads.emplace("t", std::move(thread));
            cx.notify();
        });
    }

    test::TempFolder home;
    std::unique_ptr<background::AppStore> store = background::AppStore::open("/nowhere");
    std::unique_ptr<ui::Application> application;
    ui::Entity<MainWindow> main = ui::Entity<MainWindow>::make();
    std::shared_ptr<ui::Window> window;
};

// A film of 1080p over a conversation: what we need of a core while it plays, without its painting.
void film_plays(benchmark::State& state) {
    OneTask task;
    const std::string path = task.home / "film.mp4";
    if (!make("testsrc2=size=1920x1080:rate=30:duration=4", path, {"-c:v", "mpeg4", "-q:v", "4"}))
        return state.SkipWithError("no ffmpeg");
    task.show({UserMessage{"go on"}, AgentMessage{"Here it is."}});
    task.window->pass_time(std::chrono::milliseconds(500));
    for (auto _ : state) {
        task.main.update([&](MainWindow& in, Cx& cx) { (void)open_in_viewer(in, cx, path); });
        const auto began = std::chrono::steady_clock::now();
        const double before = cpu_ms();
        int frames = 0;
        const void* last = nullptr;
        for (int tick = 1; tick <= 90; ++tick) {
            constexpr std::chrono::milliseconds kTick(33);
            std::this_thread::sleep_until(began + tick * kTick);
            task.window->pass_time(kTick);
            const ui::Element* area = task.window->find("mv-video");
            const auto* shown =
                area && !area->children.empty() ? area->children[0].shows<ui::Picture>() : nullptr;
            if (shown && std::exchange(last, shown->image.pixels()) != shown->image.pixels()) ++frames;
        }
        const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - began;
        state.counters["core"] = (cpu_ms() - before) / took.count();
        state.counters["per_second"] = frames * 1000 / took.count();
    }
}
BENCHMARK(film_plays)->Iterations(1)->Unit(benchmark::kMillisecond);

// A step of the wheel through an answer with 200 pictures.
void wall_of_pictures_scrolls(benchmark::State& state) {
    OneTask task;
    if (!make("mandelbrot=size=1600x1200:rate=10", task.home / "0.png", {"-frames:v", "1"}))
        return state.SkipWithError("no ffmpeg");
    std::string text;
    for (int i = 0; i < 200; ++i) {
        const std::string name = std::to_string(i) + ".png";
        if (i > 0) task.home.write(name, task.home.read("0.png"));
        text += "![p](" + name + ")\n\n";
    }
    const double before = resident_mb();
    task.show({UserMessage{"go on"}, AgentMessage{text}});
    task.window->pass_time(std::chrono::milliseconds(500));
    double most = 0;
    for (auto _ : state) {
        task.window->wheel({700, 400}, {0, 3});
        task.window->pass_time(std::chrono::milliseconds(16));
        state.PauseTiming();
        const Deadline end = Deadline::in_ms(20);
        task.window->wait_for([&] { return end.passed(); });
        most = std::max(most, resident_mb() - before);
        state.ResumeTiming();
    }
    state.counters["more_mb"] = most;
}
BENCHMARK(wall_of_pictures_scrolls)->Iterations(200)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::app
