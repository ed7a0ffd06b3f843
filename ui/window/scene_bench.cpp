/*
 * Measures what a frame costs for a window with many elements, in three cases: the view runs
 * again, the pointer moves, or the content scrolls. The fixture drives a `Scene` directly, with no
 * window and with a clock of its own, and each `tick` advances that clock by 16 ms and draws one
 * frame. The first frame is drawn in `SetUp`, so its cost isn't part of what is measured.
 */
#include <benchmark/benchmark.h>

#include "ui/application.h"
#include "ui/window/scene.h"

namespace zelk::ui {
namespace {

// A long conversation beside a list of threads: about 2,000 elements with texts, looks and listeners.
Element window_full() {
    const Colour soft = rgb(0x8a8a8a), surface = rgb(0x1c1c1c);
    auto nothing = [](PointerEvent&) {};
    Element threads = column().gap(2).width(240).rigid().padding(8);
    for (size_t i = 0; i < 100; ++i)
        threads.add(row()
                        .id("thread", i)
                        .height(28)
                        .padding(9, 0)
                        .gap(8)
                        .radius(8)
                        .align(Align::center)
                        .hover({.fill = surface})
                        .on_click(nothing)
                        .child(icon("circle", 12, soft))
                        .child(text("The title of thread " + std::to_string(i)).ellipsis().fill_rest()));
    Element turns = column().gap(14).padding(20).fill_rest().scroll_y(Scroll());
    for (size_t i = 0; i < 100; ++i) {
        // Each turn has the same three labels, so its number goes into the ids. Elements with one
        // name would share their hover, and `check_names` aborts on them in checked builds.
        Element buttons = row().gap(8).justify(Justify::end);
        for (const char* label : {"Copy", "Retry", "Edit"})
            buttons.add(row()
                            .id(label, i)
                            .height(30)
                            .padding(12, 0)
                            .align(Align::center)
                            .rigid()
                            .radius(kRound)
                            .fill(surface)
                            .hover({.opacity = 0.88f})
                            .on_click(nothing)
                            .child(text(label).text_size(13).weight(Weight::medium)));
        turns.add(
            column()
                .gap(8)
                .padding(14)
                .radius(12)
                .border(1, soft)
                .child(row()
                           .gap(8)
                           .align(Align::baseline)
                           .child(text("Zelk").weight(Weight::semibold))
                           .child(text("just now").colour(soft).text_size(12)))
                .child(
                    column()
                        .gap(6)
                        .child(text("A paragraph of an answer that is long enough to be broken into a few "
                                    "lines, as most of them are, and that says something about number " +
                                    std::to_string(i) + " of the turns in this conversation."))
                        .child(
                            row()
                                .gap(6)
                                .child(row().size(4, 4))
                                .child(
                                    text("A point of a list, which wraps as well where the window is narrow.")
                                        .fill_rest())))
                .child(std::move(buttons)));
    }
    return row().full().child(std::move(threads)).child(std::move(turns));
}

class SceneBench : public benchmark::Fixture {
public:
    void SetUp(benchmark::State&) override {
        // Started once and shared by all benchmarks, while the scene is made anew for each.
        if (!application_) application_ = Application::start({.headless = true})->release();
        scene_ = std::make_unique<Scene>([](const Context&) { return window_full(); },
                                         std::weak_ptr<Window>(), common_);
        // Marks the view as due, so the tick after it builds the tree. Until there is one, the
        // scene takes no pointer events.
        scene_->resize(1280, 820);
        tick();
    }
    void tick() {
        now_ += std::chrono::milliseconds(16);
        scene_->advance(now_);
        // Keeps the compiler from dropping work whose result nobody reads.
        benchmark::DoNotOptimize(scene_->frame().commands.data());
    }

    static inline Application* application_ =
        nullptr;  // for good: its end would come after that of its libraries
    Common common_;
    // Not the zero of the clock: `next_wake` takes a `Moment()` in a scroll place to mean that it
    // never moved.
    Moment now_ = Moment() + std::chrono::hours(1);
    std::unique_ptr<Scene> scene_;
};

BENCHMARK_DEFINE_F(SceneBench, view_to_commands)(benchmark::State& state) {
    for (auto _ : state) {
        // Without this, `frame` would find nothing due and leave out the view and the layout,
        // which are what is measured.
        scene_->view_changed();
        tick();
    }
}
BENCHMARK_REGISTER_F(SceneBench, view_to_commands)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(SceneBench, hover)(benchmark::State& state) {
    float y = 0;
    for (auto _ : state) {
        // Steps of 30, the height of 28 that a thread asks for and the gap of 2, so that the
        // pointer changes rows with each move. After 720 or 730 it starts again at 10.
        scene_->move({.at = {100, y = y > 700 ? 10 : y + 30}});
        tick();
    }
}
BENCHMARK_REGISTER_F(SceneBench, hover)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(SceneBench, scroll)(benchmark::State& state) {
    for (auto _ : state) {
        // Over the turns, right of the 240 pixels of the threads. The view never asks for the
        // offset, so `frame` can move the content without running it.
        scene_->wheel({.at = {700, 400}, .pixels = {0, -3}});
        tick();
    }
}
BENCHMARK_REGISTER_F(SceneBench, scroll)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::ui
