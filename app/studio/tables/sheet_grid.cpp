/*
 * Draws the grid of a sheet and answers the pointer, the wheel, the keys and the input method.
 * When sheet_grid's surface is painted, it stores its size in view.layout, calls refresh_grid and
 * lets GridPainter draw the rows and columns that show. The handlers read the same layout to turn
 * a point into a cell, change the cursor, anchor, drag or scroll place in SheetView, and ask for a
 * new drawing. Rows are counted as the view shows them; view.shown().table_row leads to the
 * table's own. A press starts view.drag, drag_to carries it on and the release clears it.
 */
#include <algorithm>
#include <cmath>

#include "app/studio/tables/cells.h"
#include "app/studio/tables/sheet_view.h"
#include "ui/application.h"
#include "ui/paint/canvas.h"

namespace zelk::app {
namespace {

using ui::Box, ui::Canvas, ui::Colour, ui::Element, ui::Theme;

constexpr float kCellSize = 12.5f, kLabelSize = 10.5f, kInset = 8, kEdge = 4, kThumbRoom = 12;
constexpr size_t kShownBytes = 2048;  // of a cell: more than its 160 characters need
constexpr size_t kMarkedCells = 256, kMostCutRows = 500, kHeaderSample = 6;
constexpr std::chrono::milliseconds kDragPause(50);
constexpr float kSelected = 0.14f;  // how much of the accent lies over selected cells
constexpr float kLeastWidth = 36, kMostWidth = 640, kLeastThumb = 28;
constexpr float kLeastEditor = 170, kLeastEditorRoom = 80;

struct Thumb {
    double top = 0, length = 0;  // in the grid
};
std::optional<Thumb> thumb_of(const SheetLayout& layout) {
    const double most = layout.most_scroll_y(), room = layout.room();
    if (most <= 0) return std::nullopt;
    // The thumb is to the room as the room is to the whole height: with a room of 400 and 1200 to
    // scroll it is 100 long, and half way down it starts 150 below the band. In a very long table
    // it would all but vanish, hence kLeastThumb.
    const double length = std::max<double>(kLeastThumb, room * room / (most + room));
    return Thumb{layout.band() + (room - length) * layout.scroll_y / most, length};
}

// The texts of the row's cells from `first` to `last`, as they stand in it.
const std::vector<std::string_view>& cut_row(SheetView& view, std::string_view row, size_t first,
                                             size_t last) {
    // One without any text begins where the next one does.
    CutRow& cut = view.cut_rows[row.empty() ? nullptr : row.data()];
    // The cache goes by the address of the row's text, and its cells point into that text, so an
    // entry holds only as long as the text stays in place.
    if (cut.first == first && cut.cells.size() == last - first + 1) return cut.cells;
    cut.cells.clear();
    cut.first = first;
    // From the last mark before the first of them.
    const size_t mark = std::min(first / kMarkedCells, cut.marks.size());
    // marks[0] is where cell 256 begins, marks[1] where cell 512 does. To show cell 600 the walk
    // begins at 512 if two marks are known, and at the start of the row if none are.
    const size_t begin = mark == 0 ? 0 : cut.marks[mark - 1];
    CellWalk cells(row.substr(begin), view.table.rows().delimiter());
    for (size_t column = mark * kMarkedCells; column <= last && cells.next(); ++column) {
        // Marks are added in order, each once, and stay when another range is cut, so that
        // scrolling sideways in a long row need not walk it from its start again.
        if (column > 0 && column % kMarkedCells == 0 && column / kMarkedCells > cut.marks.size())
            cut.marks.push_back(static_cast<uint32_t>(cells.raw().data() - row.data()));
        if (column >= first) cut.cells.push_back(cells.raw());
    }
    // A short row is filled up with empty cells, so callers may index each column from first to
    // last.
    cut.cells.resize(last - first + 1);
    return cut.cells;
}

struct ShownCell {
    std::string text;
    bool number = false, error = false;
};

// `row` is the row of the table, not of the view, as the values are looked up by it. The result
// owns its text, so the next cell can use the same `room`.
ShownCell shown_cell(const SheetView& view, size_t row, size_t column, std::string_view raw,
                     std::string& room) {
    const std::string_view text = CellWalk::plain_cell(raw.substr(0, kShownBytes), room);
    if (text.empty()) return {};
    if (is_formula(text) && view.table.rows().formulas()) {
        const CellValue* value = view.values ? view.values->find(row, column) : nullptr;
        if (value)
            return {clip_display_text(value->shown()), value->kind == CellValue::number,
                    value->kind == CellValue::error};
        // While the values are not known the cell stays empty; once they are, a formula without a
        // value shows its own text.
        if (!view.values_known) return {};
    }
    return {clip_display_text(text), read_cell_number(text).has_value(), false};
}

// Made anew for each painting and after refresh_grid, since it takes the selection and the shown
// columns from the view when it is built. It needs at least one column.
class GridPainter {
public:
    GridPainter(SheetView& view, Canvas& canvas, Box box, const ui::TextStyle& style, bool focused,
                const Theme& theme)
        : view_(view), layout_(view.layout), canvas_(canvas), box_(box), focused_(focused), theme_(theme) {
        cell_style_ = ui::inherit(style, {.size = kCellSize, .weight = ui::Weight::normal});
        title_style_ = ui::inherit(cell_style_, {.weight = ui::Weight::medium});
        label_style_ = ui::inherit(style, {.size = kLabelSize, .weight = ui::Weight::normal});
        begin_ = view.selection_begin(), end_ = view.selection_end();
        // A place to the right of the table lies in none of its columns, so both ends stop at the
        // last one; otherwise left(column + 1) would read past column_offsets.
        first_column_ = std::min(layout_.column_at(layout_.scroll_x), layout_.columns() - 1);
        last_column_ =
            std::min(layout_.column_at(layout_.scroll_x + std::max(0.f, box.width - layout_.gutter)),
                     layout_.columns() - 1);
        right_ = static_cast<float>(
            std::min<double>(box.width, layout_.column_offsets.back() + layout_.gutter - layout_.scroll_x));
    }

    void paint() {
        // Cleared only here, before anything is drawn: paint_row holds the list of one row while
        // is_numeric cuts others. For the same reason cut_rows must keep its entries in place when
        // one is added.
        if (view_.cut_rows.size() > kMostCutRows) view_.cut_rows.clear();
        const float gutter = layout_.gutter, band = layout_.band();
        const size_t first = layout_.sticky_rows + static_cast<size_t>(layout_.scroll_y / kRowHeight);
        // Two more than the whole rows that fit, for those cut off at the top and the bottom:
        // without sticky rows, scrolled by 2.7 rows and with room for 10.4, the view reaches 13.1,
        // so rows 2 to 13 are drawn.
        const size_t last =
            std::min(first + static_cast<size_t>(layout_.room() / kRowHeight) + 2, layout_.visible_rows);
        clip(gutter, band, box_.width - gutter, box_.height - band, [&] {
            for (size_t row = first; row < last; ++row) paint_row(row);
            if (view_.cursor.row >= layout_.sticky_rows) paint_cursor();
        });
        clip(0, band, gutter, box_.height - band, [&] {
            for (size_t row = first; row < last; ++row) paint_number(row);
        });
        canvas_.fill(at(0, 0, box_.width, kLetterHeight), theme_.panel);
        clip(gutter, 0, box_.width - gutter, kLetterHeight, [&] { paint_letters(); });
        if (layout_.sticky_rows > 0) {
            canvas_.fill(at(0, kLetterHeight, box_.width, kRowHeight), theme_.panel);
            clip(gutter, kLetterHeight, box_.width - gutter, kRowHeight + 1, [&] {
                paint_row(0);
                if (view_.cursor.row == 0) paint_cursor();
            });
            paint_number(0);
        }
        if (const auto thumb = thumb_of(layout_))
            canvas_.fill(at(box_.width - 7, static_cast<float>(thumb->top) + 2, 4,
                            static_cast<float>(thumb->length) - 4),
                         theme_.tint_strong, 2);
    }

private:
    Box at(float x, float y, float width, float height) const {
        return {box_.x + x, box_.y + y, width, height};
    }
    template <typename Inside>
    void clip(float x, float y, float width, float height, Inside inside) {
        if (width <= 0 || height <= 0) return;
        canvas_.add(Canvas::Clip{at(x, y, width, height), {}});
        inside();
        canvas_.add(Canvas::End{});
    }
    float left(size_t column) const {
        // Rounded, so that the right side of a column and the left side of the next fall on the
        // same place. `column` may be columns(), which gives the right side of the last.
        return static_cast<float>(std::round(layout_.column_offsets[column] - layout_.scroll_x)) +
               layout_.gutter;
    }
    float top(size_t row) const { return static_cast<float>(std::round(layout_.row_top(row))); }
    bool selects(size_t row) const { return row >= begin_.row && row <= end_.row; }
    Colour row_line() const { return theme_.tint_strong.faded(0.42f); }

    void write(const std::string& text, const ui::TextStyle& style, Colour colour, Box box, ui::Align align) {
        const ui::ShapedText shaped = ui::shape(text, style);
        const float room = box.width - shaped->width;
        // With 40 to spare, text at the end starts at 40 and centred text at 20. Text that is too
        // wide starts at 0 whatever its alignment and is clipped, so that its beginning shows.
        const float x = room < 0 || align == ui::Align::start ? 0 : align == ui::Align::end ? room : room / 2;
        const auto y = std::round((box.height - shaped->height) / 2);
        if (room < 0) canvas_.add(Canvas::Clip{box, {}});
        canvas_.write(shaped, {box.x + x, box.y + y}, colour);
        if (room < 0) canvas_.add(Canvas::End{});
    }

    void paint_row(size_t row) {
        const float y = top(row);
        if (!(begin_ == end_) && selects(row)) {
            // The last column of the selection is part of it, hence the + 1, and both sides stop
            // at the edge of the table.
            const float from = left(std::min(begin_.column, layout_.columns())),
                        to = left(std::min(end_.column + 1, layout_.columns()));
            canvas_.fill(at(from, y, to - from, kRowHeight), theme_.accent.faded(kSelected));
        }
        canvas_.fill(at(layout_.gutter, y + kRowHeight - 1, right_ - layout_.gutter, 1), row_line());
        const std::optional<size_t> number = view_.shown().table_row(row);
        if (!number) return;
        const bool title = row < layout_.sticky_rows;
        const std::vector<std::string_view>& cells =
            cut_row(view_, view_.table.rows()[*number].text, first_column_, last_column_);
        for (size_t column = first_column_; column <= last_column_; ++column) {
            const std::string_view raw = cells[column - first_column_];
            const ShownCell cell = raw.empty() ? ShownCell() : shown_cell(view_, *number, column, raw, room_);
            if (cell.text.empty()) continue;
            const bool right = cell.number || (title && is_numeric(column));
            const float width = left(column + 1) - left(column) - 2 * kInset;
            if (width <= 2) continue;
            write(cell.text, title ? title_style_ : cell_style_,
                  cell.error ? theme_.red
                  : title    ? theme_.text
                             : theme_.text_soft,
                  at(left(column) + kInset, y, width, kRowHeight), right ? ui::Align::end : ui::Align::start);
        }
    }

    // A title stands over its numbers.
    bool is_numeric(size_t column) {
        const SheetRows& rows = view_.table.rows();
        // Looks at the first rows of the table below the title, whatever the view shows, and the
        // first cell with text decides. The range is that of the painted rows, so that a row
        // already cut is not cut again.
        for (size_t row = 1; row <= kHeaderSample && row < rows.size(); ++row) {
            const std::string_view raw =
                cut_row(view_, rows[row].text, first_column_, last_column_)[column - first_column_];
            if (!raw.empty()) return shown_cell(view_, row, column, raw, room_).number;
        }
        return false;
    }

    void paint_number(size_t row) {
        const std::optional<size_t> number = view_.shown().table_row(row);
        // The number is that of the table, also where the view is filtered. Without a filter the
        // row after the last gets the next one: below 20 rows, view row 20 shows 21.
        if (!number && (view_.row_filter || row != view_.table.row_count())) return;
        write(std::to_string(number.value_or(row) + 1), label_style_,
              selects(row) ? theme_.text : theme_.text_muted, at(0, top(row), layout_.gutter - 6, kRowHeight),
              ui::Align::end);
    }

    void paint_letters() {
        for (size_t column = first_column_; column <= last_column_; ++column) {
            std::string label = column_label(column);
            if (column == view_.sort_column && view_.sort_direction != SortDirection::none)
                label += view_.sort_direction == SortDirection::ascending ? " ↑" : " ↓";
            const bool selected = column >= begin_.column && column <= end_.column;
            write(label, label_style_, selected ? theme_.text : theme_.text_muted,
                  at(left(column), 0, left(column + 1) - left(column), kLetterHeight), ui::Align::center);
            canvas_.fill(at(left(column + 1) - 1, 6, 1, kLetterHeight - 12),
                         row_line());  // it can be dragged
        }
    }

    // It lies on the line above the cell, where one shows.
    void paint_cursor() {
        const size_t column = view_.cursor.column, row = view_.cursor.row;
        const float edge = row < layout_.sticky_rows ? kLetterHeight : layout_.band(),
                    bottom = top(row) + kRowHeight;
        // Straight under the letters or the band, the line above is outside the clip, so the
        // border begins at the cell itself.
        const float y = top(row) == edge ? edge : top(row) - 1;
        canvas_.add(Canvas::Border{at(left(column), y, left(column + 1) - left(column), bottom - y),
                                   3,
                                   {1, 1, 1, 1},
                                   focused_ || view_.editing ? theme_.accent : theme_.text_faint});
    }

    SheetView& view_;
    const SheetLayout& layout_;
    Canvas& canvas_;
    Box box_;
    bool focused_;
    const Theme& theme_;
    ui::TextStyle cell_style_, title_style_, label_style_;
    GridPlace begin_, end_;
    size_t first_column_, last_column_;
    float right_;  // where the table ends
    std::string room_;
};

// The row of the view at this height; past the last one: none.
std::optional<size_t> row_at(const SheetLayout& layout, float y) {
    // Above the band are the rows that stay in place, below it the scrolled ones: half a row under
    // the band, with one sticky row and a scroll of three rows, is 1 + 0.5 + 3, so row 4. Over the
    // letters it is negative, so none.
    const double row = y < layout.band() ? (y - kLetterHeight) / kRowHeight
                                         : static_cast<double>(layout.sticky_rows) +
                                               (y - layout.band() + layout.scroll_y) / kRowHeight;
    if (row < 0 || row >= static_cast<double>(layout.visible_rows)) return std::nullopt;
    return static_cast<size_t>(row);
}

// The column whose right edge is so near that it can be taken.
std::optional<size_t> edge_at(const SheetLayout& layout, ui::Point at) {
    if (at.y < 0 || at.y >= kLetterHeight || at.x < layout.gutter) return std::nullopt;
    const double x = layout.scroll_x + at.x - layout.gutter;
    const size_t column = layout.column_at(x);
    // Edge n is the right side of column n - 1, so on either side of an edge the column before it
    // is taken. Edge 0 has none before it.
    for (const size_t edge : {column, column + 1})
        if (edge > 0 && edge < layout.column_offsets.size() &&
            std::abs(x - layout.column_offsets[edge]) < kEdge)
            return edge - 1;
    return std::nullopt;
}

void grid_mouse_down(SheetView& view, SheetCx& cx, const ui::PointerEvent& event) {
    if (event.button != ui::PointerEvent::left) return;
    // Comes before anything moves, as the editor stands at view.cursor. A commit can change the
    // table, so refresh_grid follows it and the layout is read only then.
    commit_cell_edit(view, cx);
    if (const auto window = cx.window()) window->focus(view.grid_focus);
    cx.notify();
    refresh_grid(view);
    SheetLayout& layout = view.layout;
    const auto [x, y] = event.inside;
    const bool shift = event.with.shift;
    const size_t last_row = std::max<size_t>(layout.visible_rows, 1) - 1, last_column = layout.columns() - 1;
    // The thumb lies over the cells, so it is tried first. The drag keeps where on the thumb it
    // was taken, so that it does not jump to the pointer.
    if (const auto thumb = thumb_of(layout);
        thumb && x > layout.width - kThumbRoom && y >= thumb->top && y < thumb->top + thumb->length) {
        view.drag = {GridDrag::scrollbar, 0, y - static_cast<float>(thumb->top)};
        return;
    }
    const size_t column = layout.column_at(layout.scroll_x + x - layout.gutter);
    if (y < kLetterHeight) {
        if (x < layout.gutter) return select_all_cells(view);
        if (const auto edge = edge_at(layout, event.inside)) {
            // Taken at x 300 with a width of 120, the grab is 180; drag_to subtracts it, so at 330
            // the column is 150 wide.
            view.drag = {GridDrag::column_resize, *edge, x - view.column_widths[*edge]};
            return;
        }
        if (column > last_column) return;
        // With shift the old anchor column stays and the selection grows from it. From row 0 to
        // the last row it covers whole columns; a press on the row numbers does the same for rows.
        if (!shift) view.anchor.column = column;
        view.anchor.row = 0;
        view.cursor = {last_row, column};
        view.drag = {GridDrag::columns};
        return;
    }
    const std::optional<size_t> row = row_at(layout, y);
    if (!row) return;
    if (x < layout.gutter) {
        if (!shift) view.anchor.row = *row;
        view.anchor.column = 0;
        view.cursor = {*row, last_column};
        view.drag = {GridDrag::rows};
        return;
    }
    if (column > last_column) return;
    view.cursor = {*row, column};
    if (!shift) view.anchor = view.cursor;
    scroll_to_cell(view);
    if (event.clicks == 2)
        begin_cell_edit(view, cx);
    else
        view.drag = {GridDrag::cells};
}

void drag_to(SheetView& view, SheetCx& cx, ui::Point at) {
    refresh_grid(view);
    SheetLayout& layout = view.layout;
    // A pointer outside is brought back to the nearest cell that shows; going farther is left to
    // the timer in grid_mouse_drag. The inner max keeps the limits in order where the grid is
    // smaller than its bands, as std::clamp demands.
    const float inside_y = std::clamp(at.y, kLetterHeight, std::max(kLetterHeight, layout.height - 1)),
                inside_x = std::clamp(at.x, layout.gutter, std::max(layout.gutter, layout.width - 1));
    const size_t last_row = std::max<size_t>(layout.visible_rows, 1) - 1;
    const size_t row = row_at(layout, inside_y).value_or(last_row);
    const size_t column =
        std::min(layout.column_at(layout.scroll_x + inside_x - layout.gutter), layout.columns() - 1);
    switch (view.drag.kind) {
        case GridDrag::rows: view.cursor.row = row; break;
        case GridDrag::columns: view.cursor.column = column; break;
        case GridDrag::column_resize:
            view.column_widths[view.drag.column] = std::clamp(at.x - view.drag.grab, kLeastWidth, kMostWidth);
            refresh_grid(view);
            break;
        case GridDrag::scrollbar: {
            const double length = thumb_of(layout).value_or(Thumb{}).length;
            // Turns thumb_of round: with a room of 400 and a thumb of 100, a top 150 below the
            // band is 150 / 300, half of the way. The 1 keeps a thumb as long as the room from
            // dividing by zero.
            const double way = (at.y - view.drag.grab - layout.band()) / std::max(1., layout.room() - length);
            layout.scroll_y = std::clamp(way, 0., 1.) * layout.most_scroll_y();
            break;
        }
        case GridDrag::cells:
            if (view.cursor == GridPlace{row, column}) return;
            view.cursor = {row, column};
            scroll_to_cell(view);
            break;
        case GridDrag::none: break;
    }
    cx.notify();
}

// How many rows or columns the selection grows at a time: more, the farther the pointer is outside.
long outside_by(float at, float from, float to) {
    const float over = at < from ? at - from : at > to ? at - to : 0;
    // Two and a half rows beyond the far edge give 3, as much before the near one -3; the least
    // distance outside gives one.
    return over == 0 ? 0 : static_cast<long>(over / kRowHeight) + (over < 0 ? -1 : 1);
}

void grid_mouse_drag(SheetView& view, SheetCx& cx, const ui::PointerEvent& event) {
    if (view.drag.kind == GridDrag::none) return;
    drag_to(view, cx, event.inside);
    // Whole columns keep their last row and whole rows their last column, so the timer must not
    // move the cursor or the table that way.
    const bool by_rows = view.drag.kind != GridDrag::columns, by_columns = view.drag.kind != GridDrag::rows;
    const SheetLayout& layout = view.layout;
    const long rows = by_rows ? outside_by(event.inside.y, layout.band(), layout.height) : 0;
    const long columns = by_columns ? outside_by(event.inside.x, layout.gutter, layout.width) : 0;
    view.drag_scroll = {};
    // This leans on the order in GridDrag: a kind declared after columns does not go on by itself.
    if (view.drag.kind > GridDrag::columns || (rows == 0 && columns == 0)) return;
    // Held there, the table goes on moving.
    view.drag_scroll = cx.every(kDragPause, [=](SheetView& now, SheetCx& in) {
        const auto go = [](size_t& from, long by, size_t count) {
            from = static_cast<size_t>(
                std::clamp(static_cast<long>(from) + by, 0L, static_cast<long>(count) - 1));
        };
        go(now.cursor.row, rows, std::max<size_t>(now.layout.visible_rows, 1));
        go(now.cursor.column, std::clamp(columns, -1L, 1L), now.layout.columns());
        scroll_to_cell(now, by_rows, by_columns);
        in.notify();
    });
}

void grid_mouse_move(SheetView& view, SheetCx& cx, const ui::PointerEvent& event) {
    const bool over = edge_at(view.layout, event.inside).has_value();
    if (std::exchange(view.over_edge, over) != over) cx.notify();
}

void grid_scroll(SheetView& view, SheetCx& cx, ui::WheelEvent& event) {
    event.stop();
    refresh_grid(view);
    SheetLayout& layout = view.layout;
    // A line of the wheel counts as one row. With shift an upright turn goes sideways, unless the
    // wheel gives a sideways one itself.
    double x = event.pixels.x + event.lines.x * kRowHeight, y = event.pixels.y + event.lines.y * kRowHeight;
    if (event.with.shift && x == 0) std::swap(x, y);
    const double before_x = layout.scroll_x, before_y = layout.scroll_y;
    layout.scroll_x = std::clamp(layout.scroll_x - x, 0., layout.most_scroll_x());
    layout.scroll_y = std::clamp(layout.scroll_y - y, 0., layout.most_scroll_y());
    if (layout.scroll_x != before_x || layout.scroll_y != before_y) cx.notify();
}

void grid_key_down(SheetView& view, SheetCx& cx, ui::KeyEvent& event) {
    // Keys typed in the cell editor can come up to the grid, which is its parent; they are not
    // meant for the cursor.
    if (const auto window = cx.window(); !window || window->focused() != view.grid_focus) return;
    const bool shift = event.with.shift, command = event.with.control || event.with.command;
    const std::string_view key = event.key;
    // One row less than fit, so that a row seen before still shows: with room for 10 it moves by
    // 9.
    const long page = std::max(static_cast<long>(view.layout.room() / kRowHeight) - 1, 1L);
    const auto move = [&](long rows, long columns) { move_cursor(view, rows, columns, shift); };
    // Taken as handled for all the returns below; the last line takes it back for a key that none
    // of them wants, so that others can have it.
    event.stop();
    cx.notify();
    if (key == "up") return move(command ? -kFar : -1, 0);
    if (key == "down") return move(command ? kFar : 1, 0);
    if (key == "left") return move(0, command ? -kFar : -1);
    if (key == "right") return move(0, command ? kFar : 1);
    if (key == "home") return move(command ? -kFar : 0, -kFar);
    if (key == "end") return move(command ? kFar : 0, kFar);
    if (key == "pageup") return move(-page, 0);
    if (key == "pagedown") return move(page, 0);
    // Shift turns the direction here, so it must not widen the selection as well.
    if (key == "tab") return move_cursor(view, 0, shift ? -1 : 1, false);
    if (key == "f2") return begin_cell_edit(view, cx);
    if (key == "escape") return set_cursor(view, view.cursor);
    if (!command) {
        if (key == "enter")
            return view.editable() ? begin_cell_edit(view, cx) : move_cursor(view, 1, 0, false);
        if (key == "delete" || key == "backspace") return clear_selection(view, cx);
        if (!event.text.empty()) return begin_cell_edit(view, cx, event.text);
    } else if (key == "s") {
        return view.file->start_save(false);
    }
    event.stopped = false;
}

// An input method begins a word in the cell under the cursor, and goes on in its editor.
class GridTyping final : public ui::TextClient {
public:
    explicit GridTyping(ui::Weak<SheetView> view) : view_(std::move(view)) {}
    // Set by sheet_grid each time it builds the grid; without it box_of finds no place.
    std::weak_ptr<ui::Window> window;

    std::string_view text() const override { return {}; }
    ui::TextRange selection() const override { return {}; }
    ui::TextRange marked() const override { return {}; }
    void insert(std::string_view text, const ui::TextRange*) override { open(std::string(text)); }
    void mark(std::string_view text, ui::TextRange selected) override {
        // The editor must be open before it can take the marked text, and a mark without text is
        // no reason to open it.
        if (!text.empty() && open({})) view_.lock()->cell_editor.cell().value.mark(text, selected);
    }
    ui::Box box_of(ui::TextRange) const override {
        const auto view = view_.lock();
        const auto in = window.lock();
        // The name must be the id given in sheet_grid. The box is as narrow as a caret and stands
        // at the left of the cell under the cursor, where the editor would open.
        const auto grid = in ? in->box_of("sheet-grid") : std::nullopt;
        if (!view || !grid) return {};
        const SheetLayout& layout = view->layout;
        const double left = layout.column_offsets[std::min(view->cursor.column, layout.columns())];
        return {grid->x + layout.gutter + static_cast<float>(left - layout.scroll_x),
                grid->y + static_cast<float>(layout.row_top(view->cursor.row)), 2, kRowHeight};
    }

private:
    bool open(std::string typed) {
        const auto view = view_.lock();
        if (!view) return false;
        SheetCx cx(view, ui::Context(window));
        begin_cell_edit(view.cell().value, cx, std::move(typed));
        return view->editing;
    }
    ui::Weak<SheetView> view_;
};

Element cell_editor(SheetView& view, SheetCx& cx) {
    const SheetLayout& layout = view.layout;
    const size_t column = std::min(view.cursor.column, layout.columns() - 1);
    const auto cell_left =
        static_cast<float>(layout.column_offsets[column] - layout.scroll_x) + layout.gutter;
    // A cell scrolled out to the left has its editor at the edge of the grid, over the row
    // numbers.
    const float left = std::max(cell_left, 0.f);
    const auto width = static_cast<float>(layout.column_offsets[column + 1] - layout.column_offsets[column]);
    const float room = std::max(layout.width - left, kLeastEditorRoom);
    Element input = ui::text_input(view.cell_editor, cx)
                        .text_size(kCellSize, 22)
                        .on_action("text_input::Submit",  // also where it is empty
                                   cx.listen([](SheetView& now, SheetCx& in, ui::ActionEvent&) {
                                       // Commits and goes down a row. Giving the focus back to the
                                       // grid then calls commit_cell_edit once more through
                                       // on_focus, so a commit with no edit open must do nothing.
                                       commit_cell_edit(now, in, 1, 0);
                                       if (const auto window = in.window()) window->focus(now.grid_focus);
                                   }));
    // At least 170 wide, but not beyond the right side of the grid while 80 are left there: a
    // column of 60 with 120 left gives 120. A press stops here, as grid_mouse_down would end the
    // edit.
    return ui::row()
        .id("sheet-editor")
        .absolute(left, static_cast<float>(layout.row_top(view.cursor.row)) - 1)
        .width(std::min(std::max(width, kLeastEditor), room))
        .padding(kInset - 1, 2)
        .border(1, cx.theme().accent)
        .radius(3)
        .fill(cx.theme().surface_raised)
        .shadow({.y = 2, .blur = 8, .colour = ui::rgb(0x000000, 0.18f)})
        .on_press([](ui::PointerEvent& event) { event.stop(); })
        .on_focus(cx.listen([](SheetView& now, SheetCx& in, bool inside) {
            if (!inside) commit_cell_edit(now, in);
        }))
        .on_key(cx.listen([](SheetView& now, SheetCx& in, ui::KeyEvent& event) {
            if (event.key != "escape" && event.key != "tab") return;
            event.stop();
            // The edit is dropped before the focus moves; the other way round, on_focus would
            // commit what was to be thrown away.
            if (event.key == "escape")
                drop_cell_edit(now, in);
            else
                commit_cell_edit(now, in, 0, event.with.shift ? -1 : 1);
            if (const auto window = in.window()) window->focus(now.grid_focus);
            in.notify();
        }))
        .child(std::move(input));
}

}  // namespace

std::shared_ptr<ui::TextClient> grid_typing(const ui::Weak<SheetView>& view) {
    return std::make_shared<GridTyping>(view);
}

Element sheet_grid(SheetView& view, SheetCx& cx) {
    const auto window = std::weak_ptr<ui::Window>(cx.window());
    // view.typing must come from grid_typing, or this cast is wrong.
    static_cast<GridTyping&>(*view.typing).window = window;
    Element surface =
        ui::drawing({.measure = {},
                     .paint = [weak = cx.weak(), window, theme = cx.theme()](Canvas& canvas, Box box,
                                                                             const ui::TextStyle& style) {
                         weak.update([&](SheetView& now, SheetCx&) {
                             const auto in = window.lock();
                             // The size is known only when painting. The handlers and the chart
                             // read it from the layout later, and GridPainter needs a layout made
                             // for it, so refresh_grid comes first.
                             now.layout.width = box.width, now.layout.height = box.height;
                             refresh_grid(now);
                             GridPainter(now, canvas, box, style,
                                         in && in->active() && in->focused() == now.grid_focus, theme)
                                 .paint();
                         });
                     }});
    // Takes a plain function, so a lambda given to it can capture nothing.
    const auto action = [&](void (*run)(SheetView&, SheetCx&)) {
        return cx.listen([run](SheetView& now, SheetCx& in, ui::ActionEvent&) {
            run(now, in);
            in.notify();
        });
    };
    Element grid =
        ui::row()
            .id("sheet-grid")
            .fill_rest()
            .clip()
            .focus(view.grid_focus, 0)
            .on_key(cx.listen(grid_key_down))
            .on_wheel(cx.listen(grid_scroll))
            .on_press(cx.listen(grid_mouse_down))
            .on_drag(cx.listen(grid_mouse_drag), cx.listen([](SheetView& now, SheetCx&, ui::PointerEvent&) {
                // The release ends the drag and, with drag_scroll, the timer that moves the table.
                now.drag = {};
                now.drag_scroll = {};
            }))
            .on_move(cx.listen(grid_mouse_move))
            .cursor(view.over_edge || view.drag.kind == GridDrag::column_resize ? ui::Cursor::column_resize
                                                                                : ui::Cursor::inherited)
            .on_action("text_input::Copy",
                       action([](SheetView& now, SheetCx& in) { copy_selection(now, in); }))
            .on_action("text_input::Cut",
                       action([](SheetView& now, SheetCx& in) { copy_selection(now, in, now.editable()); }))
            .on_action("text_input::Paste", action(paste_cells))
            .on_action("text_input::SelectAll",
                       action([](SheetView& now, SheetCx&) { select_all_cells(now); }))
            .on_action("text_input::Undo",
                       action([](SheetView& now, SheetCx& in) { undo_redo(now, in, false); }))
            .on_action("text_input::Redo",
                       action([](SheetView& now, SheetCx& in) { undo_redo(now, in, true); }))
            .on_action("zelk_extras::FindInTask",
                       action([](SheetView& now, SheetCx& in) { set_filter_open(now, in, true); }))
            .child(std::move(surface).full());
    if (view.editable()) grid.extras().text_client = view.typing;
    if (view.editing) grid.add(cell_editor(view, cx));
    return grid;
}

}  // namespace zelk::app
