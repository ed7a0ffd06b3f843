/*
 * Measures the raster painter, the search for changes between two canvases, and the shaping of
 * long text. Each benchmark sets up its scene before the timed loop, and those that change
 * something from round to round do it so that the same input doesn't simply come back.
 */
#include <benchmark/benchmark.h>

#include <QImage>
#include <cmath>

#include "ui/paint/painter.h"
#include "ui/paint/raster_qt.h"

namespace zelk::ui {
namespace {

const TextStyle kPlain{.colour = kWhite, .size = 13, .font = kSans, .weight = Weight::normal};

// A crowded window: 100 rows of 20 boxes. Rows are 8.2 apart and boxes 22 high, so they overlap.
// Even numbers get a label, 1000 in all; odd multiples of 5 get a border, 200 in all.
Canvas full_window() {
    Canvas canvas;
    canvas.fill({0, 0, 1280, 820}, rgb(0x17181b));
    for (int i = 0; i < 2000; i++) {
        Box box{static_cast<float>(i % 20) * 64, static_cast<float>(i / 20) * 8.2f, 60, 22};
        canvas.fill(box, rgb(0xffffff, 0.06f), 6);
        if (i % 2 == 0)
            canvas.write(shape("Label " + std::to_string(i), kPlain), {box.x + 4, box.y + 2});
        else if (i % 5 == 0)
            canvas.add(Canvas::Border{box, 6, {1, 1, 1, 1}, rgb(0xffffff, 0.2f)});
    }
    return canvas;
}

void BM_PaintFullWindow(benchmark::State& state) {
    Canvas canvas = full_window();
    const auto scale = static_cast<int>(state.range(0));
    QImage image(1280 * scale, 820 * scale, QImage::Format_ARGB32_Premultiplied);
    for (auto _ : state) paint(canvas, image, static_cast<float>(scale), {{0, 0, 1280, 820}});
}
// Real time is the wall clock, which also counts work done on other threads.
BENCHMARK(BM_PaintFullWindow)->Arg(1)->Arg(2)->Arg(3)->Unit(benchmark::kMillisecond)->UseRealTime();

// A board with 2,500 strokes of a pen that is moved by a pixel, or enlarged (1).
void BM_PaintPaths(benchmark::State& state) {
    std::vector<SharedPath> strokes;
    for (int i = 0; i < 2500; i++) {
        Path path;
        path.move_to({0, 0});
        for (int k = 1; k < 40; k++) {
            const float t = static_cast<float>(k) * 0.2f;
            // The number of the stroke shifts the wave, so no two have the same shape.
            path.line_to({t * 9 + 8 * std::sin(t + static_cast<float>(i)), 14 * std::sin(t * 1.7f)});
        }
        strokes.emplace_back(std::move(path));
    }
    QImage image(1440, 900, QImage::Format_ARGB32_Premultiplied);
    int frame = 0;
    for (auto _ : state) {
        frame++;
        Canvas canvas;
        canvas.fill({0, 0, 1440, 900}, rgb(0x17181b));
        // Enlarged strokes grow by a thousandth each frame, up to 1.399, before starting over;
        // otherwise they only move by whole pixels, 0 to 19. The canvas is built inside the loop,
        // so that time counts too.
        const float zoom = state.range(0) ? 1 + static_cast<float>(frame % 400) * 0.001f : 1;
        for (size_t i = 0; i < strokes.size(); i++)
            canvas.add(Canvas::Draw{strokes[i],
                                    rgb(0x6aa5f5),
                                    2,
                                    {static_cast<float>(i % 50 * 28 + static_cast<size_t>(frame % 20)),
                                     static_cast<float>(i / 50 * 17 + 10)},
                                    zoom});
        paint(canvas, image, 1, {{0, 0, 1440, 900}});
    }
}
BENCHMARK(BM_PaintPaths)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void BM_FindChanges(benchmark::State& state) {
    Canvas before = full_window(), now = full_window();
    // The only difference is one narrow box at the end of 3,201 items.
    now.fill({100, 100, 1.5f, 18}, kWhite);
    for (auto _ : state) benchmark::DoNotOptimize(changes(before, now));
}
BENCHMARK(BM_FindChanges)->Unit(benchmark::kMicrosecond);

std::string long_text() {
    std::string text;
    for (int i = 0; text.size() < 240'000; i++) {
        text += "Paragraph " + std::to_string(i) + " says in plain words what was done and why: ";
        for (int k = 0; k < 30 + i % 20; k++) text += "some more words (" + std::to_string(k) + "), ";
        text += "and ends.\n";
    }
    return text;
}

void BM_ShapeLongText(benchmark::State& state) {
    Text text{.text = long_text()};
    for (auto _ : state) {
        // The edits touch the paragraphs with the clock stopped, so only shaping is measured.
        state.PauseTiming();
        text.text.insert(text.text.begin(), 'x');
        for (size_t at = text.text.find('\n'); at != std::string::npos; at = text.text.find('\n', at + 2))
            text.text[at + 1]++;
        state.ResumeTiming();
        benchmark::DoNotOptimize(shape(text, kPlain, 700));
    }
}
BENCHMARK(BM_ShapeLongText)->Unit(benchmark::kMillisecond)->Iterations(20);

// What a window's edge does that is dragged: the same text in another width.
void BM_WrapLongText(benchmark::State& state) {
    Text text{.text = long_text()};
    // The width grows by half a pixel before each call, from 500.5 on, so none is asked for twice
    // while the text stays the same.
    float width = 500;
    for (auto _ : state) benchmark::DoNotOptimize(shape(text, kPlain, width += 0.5f));
}
BENCHMARK(BM_WrapLongText)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::ui
