/*
 * Carries out what a person does in the grid: moving and selecting, editing, copying, pasting,
 * sorting, inserting, deleting and undoing. The cursor and the anchor count the rows as shown,
 * which a filter can make differ from the table's, so rows are translated before the table is
 * changed. A change that the table accepts is reported through note_sheet_changed, and then the
 * cursor is placed and the layout brought up to date. Sorting the table and copying many cells run
 * as tasks on a snapshot, and the sort checks that the table is still the same before it puts its
 * result in.
 */
#include <algorithm>
#include <cmath>

#include "app/studio/tables/cells.h"
#include "app/studio/tables/sheet_view.h"
#include "base/text/letters.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

constexpr size_t kCopiedAtOnce = 20'000;  // cells
// Of a cell: a quote that never closes makes one of the whole file.
constexpr size_t kMostEditedBytes = 64'000;

// Signed, so that going up from row 0 ends at 0 and doesn't wrap round. In 10 rows, 8 moved by 5
// gives 9, the last; with no rows it gives 0. Moving by 0 just brings a place back into range.
size_t moved_by(size_t from, long by, size_t count) {
    const long last = count == 0 ? 0 : static_cast<long>(count) - 1;
    return static_cast<size_t>(std::clamp(static_cast<long>(from) + by, 0L, last));
}

// An editable table shows one more column, to type into, until it has as many as are allowed.
// There is at least one even for an empty table, so callers may subtract 1.
size_t shown_columns(const SheetView& view) {
    const size_t columns = view.table.column_count();
    return std::max<size_t>(columns + (view.editable() && columns < kMostColumns ? 1 : 0), 1);
}

// The spare row is shown only without a filter: behind filtered rows it would stand for no place
// in the table.
size_t shown_rows(const SheetView& view) {
    return view.shown().count() + (view.editable() && !view.row_filter ? 1 : 0);
}

// The row of the table; also the spare one, which isn't there yet.
std::optional<size_t> row_to_write(const SheetView& view, size_t row) {
    // With a filter, a row behind the last shown one gives nothing, and the callers then leave the
    // table alone.
    if (!view.row_filter && row == view.table.row_count()) return row;
    return view.shown().table_row(row);
}

std::vector<uint32_t> table_rows(const SheetView& view, size_t first, size_t last) {
    std::vector<uint32_t> rows;
    const ShownRows shown = view.shown();
    const size_t end = std::min(last + 1, shown.count());
    for (size_t row = first; row < end; ++row)
        if (const auto there = shown.table_row(row)) rows.push_back(static_cast<uint32_t>(*there));
    // A sorted view shows the rows in another order, but deleting joins neighbours into runs and
    // needs them ascending. The spare row is never among them.
    std::ranges::sort(rows);
    return rows;
}

void clear_cells(SheetView& view, SheetCx& cx, GridPlace first, GridPlace last) {
    if (!view.editable()) return;
    if (view.table.clear_cells(table_rows(view, first.row, last.row), first.column, last.column))
        note_sheet_changed(view, cx, false);
}

// The rows of an editable table themselves.
void sort_table(SheetView& view, SheetCx& cx, const RowQuery& query) {
    // The result together with the version of the table from which it was made.
    struct Sorted {
        uint64_t version;
        std::optional<SheetRows> rows;
    };
    with_values(view, cx, [query](SheetView& now, SheetCx& in) {
        // The snapshot and the version are taken at the same moment, so the version tells later
        // whether the result still fits. The view isn't captured, as it goes on changing while the
        // task runs; the callback is given it again.
        now.sorting =
            in.run([sheet = now.snapshot(), query, version = now.version](
                       const Cancel& stop) { return Sorted{version, sort_rows(sheet, query, stop)}; },
                   [query](SheetView& then, SheetCx& back, Sorted sorted) {
                       if (!then.editable()) return;
                       const auto again = [query](SheetView& in_view, SheetCx& in_cx) {
                           sort_table(in_view, in_cx, query);
                       };
                       // Rows must not move while somebody edits a cell, as the text would land in
                       // another row. The whole sort waits for the end of the edit and then starts
                       // afresh, with what was typed.
                       if (then.editing) return then.after_edit.push_back(again);
                       if (sorted.version != then.version) return again(then, back);  // somebody typed
                       // Nothing had to move, or it was cancelled.
                       if (!sorted.rows) return;
                       // The header keeps its place, and the rows behind it are replaced as a
                       // whole.
                       const size_t first = query.header_row ? 1 : 0;
                       then.table.replace_rows(first, then.table.row_count() - first, *sorted.rows);
                       note_sheet_changed(then, back, true);
                   });
    });
}

std::string copied_text(const SheetSnapshot& sheet, const ShownRows& shown, GridPlace begin, GridPlace end) {
    std::string text, room;
    bool first = true;
    for (size_t view_row = begin.row; view_row <= end.row && view_row < shown.count(); ++view_row) {
        const std::optional<size_t> row = shown.table_row(view_row);
        if (!row) continue;
        // Line ends go between rows, so there is none behind the last and a single cell is copied
        // without one.
        if (!std::exchange(first, false)) text += '\n';
        CellWalk cells(sheet.rows[*row].text, sheet.rows.delimiter());
        bool there = true;
        // Starts at column 0 even if the selection doesn't, as cells can only be walked from the
        // front. A row that is too short still gets its tabs, so columns stay in line: with one
        // cell "a", three columns give "a" and two tabs.
        for (size_t column = 0; column <= end.column; ++column) {
            there = there && cells.next();
            if (column < begin.column) continue;
            if (column > begin.column) text += '\t';
            if (there) append_cell(text, sheet.display_text(*row, column, cells.raw(), room), '\t');
        }
    }
    return text;
}

}  // namespace

size_t SheetLayout::column_at(double x) const {
    // Finds the first edge to the right of x and takes the column before it. With edges at 0, 100
    // and 200, x = 100 is in column 1. Left of the first edge it is column 0; from the last edge
    // on it is the number of columns, one more than the last column.
    const auto next = std::ranges::upper_bound(column_offsets, x);
    return next == column_offsets.begin() ? 0 : static_cast<size_t>(next - column_offsets.begin()) - 1;
}

double SheetLayout::row_top(size_t row) const {
    // Sticky rows stay under the column letters; the others start below the band and move with the
    // scrolling.
    if (row < sticky_rows) return kLetterHeight + static_cast<double>(row) * kRowHeight;
    return band() + static_cast<double>(row - sticky_rows) * kRowHeight - scroll_y;
}

// Empty for the spare row, too.
std::string SheetView::cell(GridPlace place) const {
    const std::optional<size_t> row = shown().table_row(place.row);
    return row ? table.cell(*row, place.column) : std::string();
}
// The cursor may be on any side of the anchor, so the corner is made from the lesser row and the
// lesser column, each by itself.
GridPlace SheetView::selection_begin() const {
    return {std::min(cursor.row, anchor.row), std::min(cursor.column, anchor.column)};
}
GridPlace SheetView::selection_end() const {
    return {std::max(cursor.row, anchor.row), std::max(cursor.column, anchor.column)};
}

std::string column_title(const SheetView& view, size_t column) {
    std::string title = view.header_row ? clip_display_text(view.table.cell(0, column)) : std::string();
    // A blank header cell would leave the column without a name, so it falls back to its letters.
    return trim_white_space(title).empty() ? column_label(column) : title;
}

// Has to run after each change of rows, columns or widths, before the layout is used. The steps
// build on each other: the counts limit the cursor, the widths give the offsets, and the scrolling
// is limited last, by the new sizes.
void refresh_grid(SheetView& view) {
    SheetLayout& layout = view.layout;
    const size_t columns = shown_columns(view);
    if (view.column_widths.size() < columns) view.column_widths.resize(columns, kDefaultWidth);
    layout.visible_rows = shown_rows(view);
    layout.sticky_rows = view.header_row && view.table.row_count() > 0 ? 1 : 0;
    for (GridPlace* place : {&view.cursor, &view.anchor})
        *place = {moved_by(place->row, 0, layout.visible_rows), moved_by(place->column, 0, columns)};
    layout.gutter = 25;
    // Adds 7 for each digit of the row count after the first. It counts as 99 at least, so the
    // width is 32 for up to 99 rows and doesn't jump while a short table grows; 100 rows make it
    // 39 and 1000 make it 46.
    for (size_t rows = std::max<size_t>(view.table.row_count(), 99); rows >= 10; rows /= 10)
        layout.gutter += 7;
    // One more offset than columns: the last is the right edge, so a column's width is the
    // distance to the next offset.
    layout.column_offsets.resize(columns + 1);
    for (size_t i = 0; i < columns; ++i)
        layout.column_offsets[i + 1] = layout.column_offsets[i] + view.column_widths[i];
    layout.scroll_x = std::clamp(layout.scroll_x, 0., layout.most_scroll_x());
    layout.scroll_y = std::clamp(layout.scroll_y, 0., layout.most_scroll_y());
}

void scroll_to_cell(SheetView& view, bool to_row, bool to_column) {
    SheetLayout& layout = view.layout;
    if (to_row && view.cursor.row >= layout.sticky_rows) {
        const double top = static_cast<double>(view.cursor.row - layout.sticky_rows) * kRowHeight;
        // Scrolls no further than needed. A row above the visible part comes to its top, one below
        // it to its bottom, and one in between moves nothing. Were rows 20 high with room for 100,
        // a row at 200 would need 120.
        layout.scroll_y = std::max(top + kRowHeight - layout.room(), std::min(layout.scroll_y, top));
    }
    if (to_column && view.cursor.column < layout.columns()) {
        const double left = layout.column_offsets[view.cursor.column],
                     right = layout.column_offsets[view.cursor.column + 1];
        // The left edge has the last word, so of a column wider than the window the start is seen.
        layout.scroll_x = std::min(std::max(layout.scroll_x, right - (layout.width - layout.gutter)), left);
    }
    layout.scroll_x = std::clamp(layout.scroll_x, 0., layout.most_scroll_x());
    layout.scroll_y = std::clamp(layout.scroll_y, 0., layout.most_scroll_y());
}

void move_cursor(SheetView& view, long rows, long columns, bool extend) {
    // First, as rows or columns may just have been added, and the move is limited by their new
    // number.
    refresh_grid(view);
    view.cursor = {moved_by(view.cursor.row, rows, view.layout.visible_rows),
                   moved_by(view.cursor.column, columns, view.layout.columns())};
    if (!extend) view.anchor = view.cursor;
    scroll_to_cell(view);
}

void set_cursor(SheetView& view, GridPlace place) {
    // The place may lie outside the table, for instance after rows were deleted; refreshing the
    // grid brings both ends back into range.
    view.cursor = view.anchor = place;
    refresh_grid(view);
    scroll_to_cell(view);
}

void select_all_cells(SheetView& view) {
    refresh_grid(view);
    view.anchor = {};
    // With no rows shown, 0 minus 0 keeps the row at 0, where subtracting 1 would wrap round.
    // Columns are never fewer than one. The view doesn't scroll to the cursor here.
    view.cursor = {view.layout.visible_rows - std::min<size_t>(view.layout.visible_rows, 1),
                   view.layout.columns() - 1};
}

void begin_cell_edit(SheetView& view, SheetCx& cx, std::optional<std::string> typed) {
    if (!view.editable() || !row_to_write(view, view.cursor.row)) return;
    // Typing a letter replaces the cell's content; without one the edit starts from the text that
    // is there. A text that is too long ends this before anything of the view has changed.
    std::string text = typed ? *std::move(typed) : view.cell(view.cursor);
    if (text.size() > kMostEditedBytes) return;
    // The selection shrinks to the one cell that is edited.
    view.anchor = view.cursor;
    view.editing = true;
    view.cell_editor.cell().value.set_text(std::move(text));
    refresh_grid(view);
    scroll_to_cell(view);
    if (const auto window = cx.window()) window->focus(view.cell_editor->focus);
    cx.notify();
}

void commit_cell_edit(SheetView& view, SheetCx& cx, long rows, long columns) {
    // A second call for the same edit finds it ended and does nothing, so the text is written just
    // once.
    if (!std::exchange(view.editing, false)) return;
    const std::optional<size_t> row = row_to_write(view, view.cursor.row);
    if (row && view.editable() &&
        view.table.apply_cell_edits({{*row, view.cursor.column, std::string(view.cell_editor->text())}}))
        note_sheet_changed(view, cx, false);
    // The row was worked out before the cursor leaves it. Steps that waited for the edit run last,
    // so that a sort already sees the new text.
    move_cursor(view, rows, columns, false);
    drop_cell_edit(view, cx);
}

void drop_cell_edit(SheetView& view, SheetCx& cx) {
    view.editing = false;
    // The list is emptied before the steps run, as a step may put itself off again and would
    // otherwise change the list during the loop. `editing` is false by then, so the steps don't
    // take the cell for one still in use.
    for (const SheetStep& step : std::exchange(view.after_edit, {})) step(view, cx);
    cx.notify();
}

void copy_selection(SheetView& view, SheetCx& cx, bool cut) {
    // The selection is that of the moment of the command, even if the cursor moves before the text
    // is made.
    with_values(
        view, cx,
        [begin = view.selection_begin(), end = view.selection_end(), cut, version = view.version,
         filter = view.row_filter](SheetView& now, SheetCx& in) {
            const SheetSnapshot sheet = now.snapshot();
            const ShownRows shown = now.shown();
            // Leaves out the spare column, unless the selection starts there; then that one column
            // remains, so the width below is at least 1.
            const size_t last_column = std::min(end.column, now.table.column_count() - 1);
            const GridPlace last{end.row, std::max(begin.column, last_column)};
            // Both ends are limited to the rows shown, so the difference can't fall below 0. With
            // 10 rows and just the spare one selected it is 10 - 10, and there is nothing to copy.
            const size_t rows = std::min(end.row + 1, shown.count()) - std::min(begin.row, shown.count());
            if (rows == 0) return;
            // Few cells are copied at once, many in a task. The task has its own copies of the
            // snapshot and of the shown rows, so a cut may clear the cells while their text is
            // still being made.
            if (rows * (last.column - begin.column + 1) <= kCopiedAtOnce)
                ui::Application::current().copy(copied_text(sheet, shown, begin, last));
            else
                now.copying = in.run([=](const Cancel&) { return copied_text(sheet, shown, begin, last); },
                                     [](SheetView&, SheetCx&, std::string text) {
                                         ui::Application::current().copy(std::move(text));
                                     });
            // After a wait other cells may stand there.
            if (cut && now.version == version && now.row_filter == filter) clear_cells(now, in, begin, end);
        });
}

void paste_cells(SheetView& view, SheetCx& cx) {
    const std::string text = ui::Application::current().clipboard_text();
    if (text.empty() || !view.editable()) return;
    const SheetRows pasted = parse_delimited(std::make_shared<const std::string>(text), '\t').rows;
    const GridPlace corner = view.selection_begin();
    const ShownRows shown = view.shown();
    GridPlace last = corner;
    std::vector<CellEdit> edits;
    std::string room;
    pasted.each(0, pasted.size(), [&](size_t number, SheetRows::Row fields) {
        const size_t view_row = corner.row + number;
        // With a filter the pasted rows go to the rows shown, one after the other, and what lies
        // behind the last is dropped. Without one the place in the view is the row of the table,
        // also past its end.
        const std::optional<size_t> row =
            view.row_filter ? shown.table_row(view_row) : std::optional(view_row);
        if (!row) return;
        size_t column = corner.column;
        for (CellWalk cells(fields.text, '\t'); cells.next(); ++column) {
            // Copied into a string of its own, as `room` is used again for the next cell.
            edits.push_back({*row, column, std::string(cells.text(room))});
            last = {std::max(last.row, view_row), std::max(last.column, column)};
        }
    });
    if (!view.table.apply_cell_edits(std::move(edits))) return;
    note_sheet_changed(view, cx, false);
    // Selects what was pasted, up to the furthest row and the widest line, and only after the
    // table took the edits.
    view.anchor = corner;
    view.cursor = last;
    refresh_grid(view);
}

void clear_selection(SheetView& view, SheetCx& cx) {
    clear_cells(view, cx, view.selection_begin(), view.selection_end());
}

void sort_rows(SheetView& view, SheetCx& cx, SortDirection direction) {
    if (!view.editable()) {
        // A table that is only read keeps its rows, and just the view is ordered. The same
        // direction on the same column for a second time turns the order off again.
        const bool again = view.sort_direction == direction && view.sort_column == view.cursor.column;
        view.sort_column = view.cursor.column;
        view.sort_direction = again ? SortDirection::none : direction;
        return refresh_row_filter(view, cx, true);
    }
    const RowQuery query{.header_row = view.header_row,
                         .filter = {},
                         .sort_column = view.cursor.column,
                         .direction = direction};
    sort_table(view, cx, query);
}

void insert_row(SheetView& view, SheetCx& cx, size_t below) {
    if (!view.editable()) return;
    const std::optional<size_t> row = row_to_write(view, view.cursor.row);
    if (!row || !view.table.insert_row(*row + below)) return;
    note_sheet_changed(view, cx, true);
    // `below` is 0 for a row above the cursor and 1 for one below. Moving by as much puts the
    // cursor in the new row both times, as a row inserted above takes the place of the old one.
    move_cursor(view, static_cast<long>(below), 0, false);
}

void insert_column(SheetView& view, SheetCx& cx, size_t after) {
    if (!view.editable()) return;
    // From the spare column "after" would be one too far, so it is limited to the end of the
    // table.
    const size_t at = std::min(view.cursor.column + after, view.table.column_count());
    if (!view.table.insert_column(at)) return;
    // The widths move along with their columns. Without this, those right of the new one would
    // each take over the width of their neighbour.
    if (at <= view.column_widths.size())
        view.column_widths.insert(view.column_widths.begin() + static_cast<long>(at), kDefaultWidth);
    note_sheet_changed(view, cx, true);
    move_cursor(view, 0, static_cast<long>(after), false);
}

void delete_selected_rows(SheetView& view, SheetCx& cx) {
    if (!view.editable()) return;
    std::vector<ReferenceShift::Run> runs;
    // Joins neighbours, so rows 2, 3, 4 and 7 become a run of three from 2 and a run of one from
    // 7. This relies on ascending rows.
    for (const uint32_t row : table_rows(view, view.selection_begin().row, view.selection_end().row))
        if (!runs.empty() && runs.back().first + runs.back().second == row)
            ++runs.back().second;
        else
            runs.emplace_back(row, 1);
    if (!view.table.delete_rows(runs)) return;
    const GridPlace place{runs.front().first, view.cursor.column};  // a filter is made anew, from there
    note_sheet_changed(view, cx, true);
    set_cursor(view, place);
}

void delete_selected_columns(SheetView& view, SheetCx& cx) {
    if (!view.editable()) return;
    const size_t first = view.selection_begin().column, last = view.selection_end().column;
    const bool changed = view.table.delete_columns(first, last - first + 1);
    const size_t widths = view.column_widths.size();
    // The selection may reach past the known widths, so both ends are limited to their number and
    // the range stays valid.
    view.column_widths.erase(view.column_widths.begin() + static_cast<long>(std::min(first, widths)),
                             view.column_widths.begin() + static_cast<long>(std::min(last + 1, widths)));
    if (changed) note_sheet_changed(view, cx, true);
    set_cursor(view, {view.cursor.row, first});
    cx.notify();
}

void undo_redo(SheetView& view, SheetCx& cx, bool redo) {
    if (!view.editable()) return;
    // The table tells which row was changed, and the cursor goes there so that the effect is seen.
    // Without a step to undo or redo nothing is reported.
    const std::optional<size_t> row = redo ? view.table.redo() : view.table.undo();
    if (!row) return;
    note_sheet_changed(view, cx, true);
    set_cursor(view, {*row, view.cursor.column});
}

void toggle_header_row(SheetView& view, SheetCx& cx) {
    // Comes before the switch: the list of shown rows was made with the old setting and treats the
    // first row by it. The filter and the chart are then worked out anew with the new one.
    show_all_rows(view);
    view.header_row = !view.header_row;
    refresh_grid(view);
    refresh_row_filter(view, cx, true);
    refresh_chart(view, cx);
    cx.notify();
}

void set_filter_open(SheetView& view, SheetCx& cx, bool open) {
    view.filter_open = open;
    // Closing gives the keyboard back to the grid, so the arrow keys work there again.
    if (const auto window = cx.window()) window->focus(open ? view.filter_input->focus : view.grid_focus);
    refresh_row_filter(view, cx, true);
    cx.notify();
}

}  // namespace zelk::app
