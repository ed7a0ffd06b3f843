/*
 * Paints the board into a canvas: first the grid of dots, then the items in their order with their
 * labels, and over them the selection, its handles and the marquee, all between one clip and its
 * end. View turns places of the board into pixels of the window. Outlines of ellipses, arrows and
 * strokes are built in the board's measure from their own origin and kept from frame to frame, so
 * panning and zooming only change where and how large they are drawn. Each paint counts one frame,
 * by which unused outlines are dropped.
 */
#include "app/studio/board/board_painting.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/text/utf8.h"
#include "ui/text/text.h"

namespace zelk::app {
namespace {

using ui::Canvas, ui::Colour, ui::Path, ui::Point, ui::Theme;

// In pixels at zoom 1, but the smallest font is measured after zooming: below zoom 0.2 labels are
// left out, as 15 * 0.2 = 3.
constexpr float kFontSize = 15, kLineHeight = 20, kSmallestFont = 3;
constexpr size_t kMostLetters = 4000;  // of a label
// The step is of the board, while the nearest distance between dots and their size are pixels of
// the window.
constexpr float kGridStep = 24, kNearestDots = 18, kDot = 1.5f;
constexpr float kReach = 40;  // how far labels and lines stand out of their item
constexpr float kHandle = 8;

// The canvas at the moment: places of the board on the pixels of the window. All of it moves by whole pixels,
// or things would tremble against each other.
struct View {
    // The pan is rounded once, for the whole view: at zoom 2 a pan of 10.3 gives -20.6, so
    // everything is shifted by -21.
    explicit View(const BoardEditor& board, const ui::Box& box)
        : zoom(static_cast<float>(board.zoom())),
          left(std::round(-board.pan().x * board.zoom()) + double{box.x}),
          top(std::round(-board.pan().y * board.zoom()) + double{box.y}) {}
    Point at(BoardPoint p) const {
        return {static_cast<float>(left + double{p.x} * zoom), static_cast<float>(top + double{p.y} * zoom)};
    }
    ui::Box box(const BoardRect& r) const {
        const Point corner = at({r.x, r.y});
        return {corner.x, corner.y, r.w * zoom, r.h * zoom};
    }
    float zoom;
    // Doubles, so that adding a large offset to a far place doesn't lose the pixels; only the sum
    // becomes a float.
    double left, top;
};

// Scales a circle of 64 points that is made once. The path starts from the rectangle's corner and
// leaves out its x and y, which are added when it is drawn.
Path ellipse(const BoardRect& r) {
    static const auto circle = [] {
        std::array<Point, 64> made;
        for (size_t i = 0; i < made.size(); i++) {
            const float t =
                static_cast<float>(i) / static_cast<float>(made.size()) * 2 * static_cast<float>(M_PI);
            made[i] = {(1 + std::cos(t)) / 2, (1 + std::sin(t)) / 2};
        }
        return made;
    }();
    Path path;
    for (const Point p : circle) {
        const Point own{p.x * r.w, p.y * r.h};
        path.points.empty() ? path.move_to(own) : path.line_to(own);
    }
    return path.closed();
}

// One path of two lines: the shaft, then the head from one side over the tip to the other. Places
// count from the arrow's first end.
Path arrow(const BoardItem& item) {
    const ArrowShape shape = arrow_shape(item.from, item.to);
    auto own = [&](BoardPoint p) { return Point{p.x - item.from.x, p.y - item.from.y}; };
    return Path()
        .move_to(own(item.from))
        .line_to(own(item.to))
        .move_to(own(shape.left))
        .line_to(own(item.to))
        .line_to(own(shape.right));
}

// From its own first point: a stroke looks the same wherever it was moved.
Path stroke(const Stroke& stroke) {
    Path path;
    for (const BoardPoint p : stroke.points) {
        const Point own{p.x - stroke.points[0].x, p.y - stroke.points[0].y};
        path.points.empty() ? path.move_to(own) : path.line_to(own);
    }
    return path;
}

// Its lines are broken as at full size: while somebody zooms no word jumps to another one.
void write_label(const BoardItem& item, const View& view, Canvas& canvas, const ui::Box& seen,
                 ui::TextStyle style, Colour colour) {
    const auto place = label_place(item);
    if (item.text.empty() || kFontSize * view.zoom < kSmallestFont || !place) return;
    std::string_view words = item.text;
    if (words.size() > kMostLetters) {
        // Cuts between letters, never inside one. A step takes at least one byte, so the loop gets
        // on even where no letter can be read.
        size_t end = 0;
        for (size_t letters = 0; letters < kMostLetters && end < words.size(); letters++)
            end += std::max<size_t>(utf8_step(words, end).size, 1);
        words = words.substr(0, end);
    }
    style.size = kFontSize, style.line_height = kLineHeight;
    const ui::Text text{.text = std::string(words),
                        .align = place->centred ? ui::Align::center : ui::Align::start};
    // The width is the unzoomed one, as is the font. The lines come back as ranges of `words`,
    // which is why the shortened text is used in both places.
    const auto broken = shape(text, style, std::max(place->rect.w, 8.0f));

    // Finer steps would make every letter anew for each step of a zoom, and nobody could see them.
    style.size = std::round(kFontSize * view.zoom * 4) / 4, style.line_height = kLineHeight * view.zoom;
    // The font goes in quarter pixels while the line height follows the zoom exactly: at 1.13 they
    // are 17 and 22.6.
    const ui::Box box = view.box(place->rect);
    float top = box.y;
    // Three lines of 20 in a box of 90 start 15 down. Text taller than its box starts at the top
    // edge instead of above it.
    if (place->centred)
        top +=
            std::max((box.height - style.line_height * static_cast<float>(broken->lines.size())) / 2, 0.0f);
    for (const ui::TextLayout::Line& line : broken->lines) {
        // Lines well out of sight aren't shaped, which matters for long texts, but they still move
        // `top` on for those after them.
        if (top + 2 * style.line_height > seen.y && top - style.line_height < seen.y + seen.height)
            canvas.write(shape(words.substr(line.begin, line.end - line.begin), style),
                         {box.x + line.left * view.zoom, top}, colour);
        top += style.line_height;
    }
}

}  // namespace

Colour item_colour(std::string_view color, const Theme& theme) {
    return ui::rgb(board_colour(color, theme.dark));
}

// Only for pens, arrows and ellipses: whatever is neither of the first two gets an ellipse. Items
// that share a stroke share its path, wherever they were moved; other paths belong to the item
// object, so a changed item has to be a new object to get a new one.
ui::SharedPath BoardPainter::path_of(const std::shared_ptr<const BoardItem>& item) {
    const std::shared_ptr<const void> owner =
        item->stroke ? std::shared_ptr<const void>(item->stroke) : std::shared_ptr<const void>(item);
    Known& known = paths_[owner.get()];
    if (!known.owner) {
        // Holding the owner keeps its address from being given to another object, which would then
        // be drawn with this path.
        known.owner = owner;
        known.path = item->kind == BoardItem::pen     ? stroke(*item->stroke)
                     : item->kind == BoardItem::arrow ? arrow(*item)
                                                      : ellipse(item->rect);
    }
    known.frame = frame_;
    return known.path;
}

// Looks through the paths on each 32nd frame only: at frame 64 those last used before frame 32 go.
void BoardPainter::forget_old() {
    constexpr uint32_t kFrames = 32;
    if (++frame_ % kFrames == 0)
        std::erase_if(paths_, [this](const auto& known) { return known.second.frame + kFrames < frame_; });
}

void BoardPainter::paint(const BoardEditor& board, Canvas& canvas, const ui::Box& box,
                         const ui::TextStyle& style, const Theme& theme) {
    forget_old();
    const View view(board, box);
    const float zoom = view.zoom;
    const BoardPoint corner = board.board_point({0, 0});
    // What the canvas shows, in places of the board, to skip items out of sight.
    const BoardRect seen{corner.x, corner.y, box.width / zoom, box.height / zoom};
    canvas.add(Canvas::Clip{box, {}});

    // Doubles the step until the dots are far enough apart: at zoom 0.5, 24 would be 12 pixels, so
    // 48 is taken, which makes 24.
    float step = kGridStep;
    while (step * zoom < kNearestDots) step *= 2;
    const std::array<float, 3> size{step * zoom, box.width, box.height};
    // Panning keeps the dots and only moves them; a new zoom or canvas size builds them anew.
    if (grid_size_ != size) {
        grid_size_ = size;
        Path dots;  // each on whole pixels: they all look the same
        for (float down = 0; down <= box.height + size[0]; down += size[0])
            for (float right = 0; right <= box.width + size[0]; right += size[0]) {
                const float x = std::round(right), y = std::round(down);
                dots.move_to({x, y})
                    .line_to({x + kDot, y})
                    .line_to({x + kDot, y + kDot})
                    .line_to({x, y + kDot});
            }
        grid_ = std::move(dots);
    }
    // The last grid place at or before the corner, so up to one step outside. That is why the dots
    // reach one step beyond the far edges.
    const Point first = view.at({std::floor(seen.x / step) * step, std::floor(seen.y / step) * step});
    canvas.add(
        Canvas::Draw{grid_, theme.tint_strong.faded(0.75f), 0, {std::round(first.x), std::round(first.y)}});

    // At zoom 1.3 this is 2.6, so 3 pixels; far out it stays at 1 and close up at 6.
    const float line = std::round(std::clamp(2 * zoom, 1.0f, 6.0f));  // boxes have whole pixels, so all have
    const float tint = theme.dark ? 0.24f : 0.18f;
    for (const auto& shared : board.items()) {
        const BoardItem& item = *shared;
        const auto bounds = item.bounds();
        // No bounds means there is nothing to draw. The others are skipped only when even their
        // labels and lines can't reach into view.
        if (!bounds || !bounds->grown(kReach).meets(seen)) continue;
        const Colour colour = item_colour(item.color, theme);
        const ui::Box place = view.box(item.rect);
        // The zoom goes along with the path, but the width is already in pixels.
        auto draw = [&](BoardPoint at, float width, Colour ink) {
            canvas.add(Canvas::Draw{path_of(shared), ink, width, view.at(at), zoom});
        };
        switch (item.kind) {
            case BoardItem::box: {
                // At most half the shorter side, so small boxes keep proper corners.
                const ui::Corners radius(std::min(8 * zoom, std::min(place.width, place.height) / 2));
                if (item.fill) canvas.fill(place, colour.faded(tint), radius);
                canvas.add(Canvas::Border{place, radius, {line, line, line, line}, colour});
                break;
            }
            case BoardItem::ellipse:
                if (item.fill) draw({item.rect.x, item.rect.y}, 0, colour.faded(tint));
                draw({item.rect.x, item.rect.y}, line, colour);
                break;
            case BoardItem::note: canvas.fill(place, colour.faded(tint), 6 * zoom); break;
            case BoardItem::arrow: draw(item.from, line, colour); break;
            case BoardItem::pen:
                // A stroke of a single point is a dot, drawn twice as wide to be seen.
                draw(item.stroke->points[0] + item.moved, item.stroke->points.size() == 1 ? 2 * line : line,
                     colour);
                break;
            default: break;
        }
        // The text being written is shown elsewhere, and would otherwise appear twice.
        if (item.id != board.editing()) write_label(item, view, canvas, box, style, colour);
    }

    const BoardItem* only = board.only_selected();
    // Sized in pixels of the window, so handles are as easy to take at any zoom.
    auto handle = [&](BoardPoint at) {
        const Point p = view.at(at);
        const ui::Box square{p.x - kHandle / 2, p.y - kHandle / 2, kHandle, kHandle};
        canvas.fill(square, theme.bg, 3);
        canvas.add(Canvas::Border{square, 3, {1.5f, 1.5f, 1.5f, 1.5f}, theme.accent});
    };
    for (const auto& item : board.items()) {
        // Depends on no item, so it ends the loop at once: no frames while a text is written.
        if (!board.editing().empty() || board.selection().empty()) break;
        const auto bounds = item->bounds();
        if (!bounds || !board.is_selected(*item)) continue;
        // A single arrow shows its two ends instead of a frame.
        if (item.get() == only && only->kind == BoardItem::arrow) {
            handle(only->from);
            handle(only->to);
            continue;
        }
        const ui::Box own = view.box(*bounds);
        canvas.add(Canvas::Border{
            {own.x - 3, own.y - 3, own.width + 6, own.height + 6}, 3, {1, 1, 1, 1}, theme.accent});
        // Corners can be pulled only when one shape is selected alone; several get just their
        // frames.
        if (item.get() != only || !only->is_shape()) continue;
        const BoardRect& r = only->rect;
        for (const BoardPoint at :
             {BoardPoint{r.x, r.y}, {r.x + r.w, r.y}, {r.x + r.w, r.y + r.h}, {r.x, r.y + r.h}})
            handle(at);
    }
    if (const auto area = board.marquee()) canvas.fill(view.box(*area), theme.accent.faded(0.14f), 2);
    // Closes the clip opened before the grid, so each way through has to come by here.
    canvas.add(Canvas::End{});
}

}  // namespace zelk::app
