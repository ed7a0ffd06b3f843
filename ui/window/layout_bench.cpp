/*
 * Times the layout of a made-up chat window, once on a tree that is kept and once together with
 * building the tree. Texts are replaced by a small formula, so the figures show the cost of the
 * layout and not that of shaping letters.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>

#include "ui/window/layout.h"

namespace zelk::ui {
namespace {

// As wide as the room allows, between 40 and its length, in lines of 20: a length of 180 in a room
// of 100 gives 100 by 40. The length must be at least 40, or the clamp has its limits crossed.
Element text(float length) {
    return measured([length](float width) {
        float shown = std::clamp(width, 40.f, length);
        return Measured{shown, 20 * std::ceil(length / shown), 15};
    });
}

// A long conversation beside a list: about 2,000 elements, nested as deep as a real window.
Element window() {
    // A thread makes 4 elements and a turn below makes 16, so 100 of both and the three containers
    // come to 2,003.
    Element threads = column().gap(2).width(240).rigid();
    for (int i = 0; i < 100; ++i)
        threads.add(row()
                        .height(28)
                        .padding(9, 0)
                        .gap(8)
                        .align(Align::center)
                        .child(row().size(12, 12))
                        .child(row().fill_rest().min_width(0).child(text(180).clip())));
    Element turns = column().gap(14).padding(20).fill_rest();
    for (int i = 0; i < 100; ++i) {
        Element buttons = row().gap(8).justify(Justify::end);
        for (int k = 0; k < 3; ++k)
            buttons.add(row().height(30).padding(12, 0).align(Align::center).rigid().child(text(60)));
        turns.add(column()
                      .gap(8)
                      .padding(14)
                      .border(1)
                      .child(row().gap(8).align(Align::baseline).child(text(90)).child(text(40)))
                      .child(column()
                                 .gap(6)
                                 .child(text(1700))
                                 .child(row().gap(6).child(row().size(4, 4)).child(text(900).fill_rest())))
                      .child(std::move(buttons)));
    }
    return row().child(std::move(threads)).child(std::move(turns));
}

size_t count(const Element& element) {
    size_t n = 1;
    for (const Element& child : element.children) n += count(child);
    return n;
}

void lay_out_window(benchmark::State& state) {
    Element root = window();
    // The boxes are overwritten in each run, and no answers carry over from the last.
    for (auto _ : state) lay_out(root, 1280, 820);
    state.counters["elements"] = static_cast<double>(count(root));
}
BENCHMARK(lay_out_window)->Unit(benchmark::kMicrosecond);

void build_and_lay_out_window(benchmark::State& state) {
    for (auto _ : state) {
        Element root = window();
        lay_out(root, 1280, 820);
        // Keeps the compiler from dropping work whose result nobody reads.
        benchmark::DoNotOptimize(root.box);
    }
}
BENCHMARK(build_and_lay_out_window)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace zelk::ui
