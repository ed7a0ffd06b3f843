/*
 * Measures what a board of 5,000 items costs, in whole frames and in parsing its JSON.
 * full_board() builds the same input for both benchmarks. The frame benchmark loads it into a
 * BoardEditor, feeds that a small step of input each round, has a BoardPainter fill a new canvas,
 * and then times the comparison with the last canvas and the making of the picture too.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "app/studio/board/board_painting.h"
#include "ui/paint/painter.h"

namespace zelk::app {
namespace {

// 5,000 items that all show, half of them strokes.
Board full_board() {
    Board board;
    for (int i = 0; i < 5000; i++) {
        // A grid of 100 columns, 28 apart, with rows 34 apart: item 205 is in column 5 of row 2,
        // at (140, 68).
        const auto x = static_cast<float>(i % 100 * 28), y = static_cast<float>(i / 100 * 34);
        BoardItem item;
        item.id = "i" + std::to_string(i);
        item.color = kBoardColours[static_cast<size_t>(i) % kBoardColours.size()].name;
        if (i % 2) {
            std::vector<BoardPoint> points;
            for (int k = 0; k < 40; k++) {
                const float t = static_cast<float>(k) * 0.2f;
                points.push_back({x + t * 7 + 6 * std::sin(t + x), y + 12 + 12 * std::sin(t * 1.7f + y)});
            }
            item.kind = BoardItem::pen;
            item.stroke = std::make_shared<const Stroke>(std::move(points));
        } else if (i % 10 == 0) {
            item.kind = BoardItem::arrow, item.from = {x, y}, item.to = {x + 40, y + 21};
        } else {
            item.kind = i % 10 == 2 ? BoardItem::ellipse : i % 10 == 4 ? BoardItem::note : BoardItem::box;
            item.rect = {x, y, 50, 28}, item.fill = i % 4 == 0, item.text = i % 8 == 0 ? "Item" : "";
        }
        board.items.push_back(std::make_shared<const BoardItem>(std::move(item)));
    }
    return board;
}

// A whole frame: while one looks around (0), enlarges it (1), draws (2), or drags all of it (3).
void BM_BoardFrame(benchmark::State& state) {
    constexpr float kWidth = 1440, kHeight = 900;
    const ui::Theme theme{.dark = true, .bg = ui::rgb(0x0a0a0a), .tint_strong = ui::rgb(0xffffff, 0.2f)};
    const ui::TextStyle style{
        .colour = ui::kWhite, .size = 14, .font = ui::kSans, .weight = ui::Weight::normal};
    BoardEditor board;
    BoardPainter painter;
    board.editable = true;
    board.load(full_board());
    // load() can't fit the view while it has no size, so this call does it. pixel() below needs
    // the pan and zoom that come from that.
    board.resize(kWidth, kHeight);
    if (state.range(0) == 2) board.tool = BoardEditor::Tool::pen;
    if (state.range(0) == 3) board.select_all();
    if (state.range(0) >= 2) {
        const BoardItem& stroke = *board.items()[1];
        board.press({.at = board.pixel(stroke.stroke->points[0])});
    }
    ui::Canvas before;
    int frame = 0;
    for (auto _ : state) {
        frame++;
        if (state.range(0) == 0) board.pan_by(frame % 40 < 20 ? 3 : -3, 1);
        // Forty frames in and forty out cancel each other, so the zoom swings by about one and a
        // half times and stays within its limits.
        if (state.range(0) == 1) board.zoom_about_middle(frame % 80 < 40 ? 1.01 : 1 / 1.01);
        const double way = frame % 2000;
        if (state.range(0) == 2) board.move({way / 2, 300 + 200 * std::sin(way * 0.05)}, false);
        if (state.range(0) == 3) board.move({std::floor(way / 8), std::floor(way / 16)}, false);
        ui::Canvas canvas;
        canvas.fill({0, 0, kWidth, kHeight}, theme.bg);
        painter.paint(board, canvas, {0, 0, kWidth, kHeight}, style, theme);
        benchmark::DoNotOptimize(changes(before, canvas));
        benchmark::DoNotOptimize(picture_of(canvas, kWidth, kHeight));
        // The next round compares with this frame; the first one had an empty canvas to compare
        // with.
        before = std::move(canvas);
    }
}
BENCHMARK(BM_BoardFrame)->DenseRange(0, 3)->Unit(benchmark::kMillisecond)->UseRealTime();

void BM_ReadBoard(benchmark::State& state) {
    const std::string text = write_board(full_board());
    // read_board() takes its text by value, so each round also times a copy of it.
    for (auto _ : state) benchmark::DoNotOptimize(read_board(text));
}
BENCHMARK(BM_ReadBoard)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::app
