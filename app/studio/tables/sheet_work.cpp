/*
 * Keeps values, shown rows, chart and totals in step with the table while the slow part runs on
 * workers. An edit, a change on disk or a loaded table leads to calculate(), which raises the
 * version; once the values are whole, take_values() runs the steps that waited for them and begins
 * the chart anew. Workers get copies of the rows, and their results are put into the view by
 * callbacks. Each kind of work has its own task in the view, which newer work replaces. Filter
 * results that arrive while a cell is open are put off until the edit is over.
 */
#include <algorithm>

#include "app/studio/tables/cells.h"
#include "app/studio/tables/sheet_view.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

using namespace std::chrono_literals;

constexpr auto kTypingPause = 90ms;
// A selection beyond the first number gets no totals. Up to the second they are counted within the
// call, and what lies between goes to a worker.
constexpr size_t kCountedCells = 200'000, kCountedAtOnce = 2000;
constexpr size_t kMeasuredRows = 200, kMeasuredLastRows = 100, kMeasuredCharacters = 60;

// Wide enough for what its first and its last rows hold.
std::vector<float> fitting_widths(const SheetTable& table) {
    std::vector<float> longest(table.column_count() + 1);  // with the spare one
    std::string room;
    const auto measure = [&](size_t, SheetRows::Row row) {
        CellWalk cells(row.text, table.rows().delimiter());
        for (size_t column = 0; column < longest.size() && cells.next(); ++column) {
            // Cut before it is unquoted, so a huge cell costs no more than its first 1024 bytes.
            const std::string_view text = CellWalk::plain_cell(cells.raw().substr(0, 1024), room);
            float size = 0;
            size_t count = 0;
            for (size_t at = 0; at < text.size() && count < kMeasuredCharacters; ++count) {
                const Utf8Step step = utf8_step(text, at);
                // Characters beyond ASCII are taken as 1.6 times as wide, an estimate that needs
                // no font.
                size += step.character < 0x80 ? 1 : 1.6f;
                at += step.size;
            }
            longest[column] = std::max(longest[column], size);
        }
    };
    const size_t rows = table.row_count(), first = std::min(rows, kMeasuredRows);
    table.rows().each(0, first, measure);
    // Begins no earlier than the first part ended, so no row is measured twice: of 250 rows these
    // are 200 to 249, of 1000 rows 900 to 999, of 50 rows none.
    table.rows().each(std::max(first, rows - std::min(rows, kMeasuredLastRows)), rows, measure);
    // Ten narrow characters give 94; an empty column gets 72.
    for (float& width : longest) width = std::clamp(width * 7.2f + 22, 72.f, 260.f);
    return longest;
}

// The cursor stays in its row, or where that was, and what the person looks at stays where it is.
void show_rows(SheetView& view, std::shared_ptr<const std::vector<uint32_t>> rows) {
    const auto in_order = [](const auto& those) { return !those || std::ranges::is_sorted(*those); };
    // The search in place_of() needs ascending rows, so a sorted list, old or new, is put in
    // without keeping the cursor's row or the scroll position.
    if (!in_order(view.row_filter) || !in_order(rows)) {  // sorted anew, they are looked at anew
        view.row_filter = std::move(rows);
        return refresh_grid(view);
    }
    SheetLayout& layout = view.layout;
    const size_t titles = layout.sticky_rows;
    // In view means below the titles that stay on top, at least in part, and above the lower end
    // of the grid.
    const auto shows = [&](size_t row) {
        const double top = layout.row_top(row);
        return row >= titles && top > layout.band() - kRowHeight && top < layout.height;
    };
    // The row to hold still is the cursor's if it can be seen, else the first that scrolls: with
    // one title row and scroll_y at 260 that is 1 + 10 = 11.
    const size_t held =
        shows(view.cursor.row) ? view.cursor.row : titles + static_cast<size_t>(layout.scroll_y / kRowHeight);
    const double before = layout.row_top(held);
    // Has to be read before row_filter is replaced, since shown() translates places by the filter
    // that is set.
    const std::optional<size_t> held_row = view.shown().table_row(held),
                                cursor_row = view.shown().table_row(view.cursor.row);
    view.row_filter = std::move(rows);
    // From a row of the table to its place on the screen. With one title row and the filter {1, 2,
    // 4}, row 4 is at place 3; the hidden row 3 gets that place too, the next one that shows.
    const auto place_of = [&](size_t row) {
        if (!view.row_filter) return row;
        const auto& shown = *view.row_filter;
        return static_cast<size_t>(std::ranges::lower_bound(shown, row) - shown.begin()) + titles;
    };
    // Title rows keep their place under a filter, so a cursor there stays. Where the cursor does
    // move, the selection shrinks to it, since its other end was counted in the old places.
    if (cursor_row && *cursor_row >= titles)
        if (const size_t place = place_of(*cursor_row); place != view.cursor.row)
            view.cursor.row = place, view.anchor = view.cursor;
    // The new places are taken in first, then the shift is measured. A row at 126 whose place goes
    // from 4 to 199 would be at 5196, so scroll_y grows by 5070 and the row is at 126 again.
    refresh_grid(view);
    if (held_row) layout.scroll_y += layout.row_top(place_of(*held_row)) - before;
    refresh_grid(view);
}

// Text left in a closed filter bar doesn't count, nor does one of mere white space.
RowQuery row_query(const SheetView& view) {
    return {.header_row = view.header_row,
            .filter = view.filter_open ? std::string(trim_white_space(view.filter_input->text())) : "",
            .sort_column = view.sort_column,
            .direction = view.sort_direction};
}
bool is_set(const RowQuery& query) { return !query.filter.empty() || query.direction != SortDirection::none; }

// The values are marked as known before the steps run, so one that calls with_values() again goes
// on at once. The list is emptied first, so a step may add to it.
void take_values(SheetView& view, SheetCx& cx) {
    view.values_known = true;
    for (SheetStep& step : std::exchange(view.waiting, {})) step(view, cx);
    refresh_chart(view, cx);
    cx.notify();
}

// What the filter says now, which may be more than when it was asked for.
void run_row_filter(SheetView& view, SheetCx& cx) {
    const RowQuery query = row_query(view);
    // The filter may have been cleared since this was asked for; refresh_row_filter() has shown
    // the rows again by then.
    if (!is_set(query)) return;
    const auto work = [sheet = view.snapshot(), query](const Cancel& stop) {
        return filter_and_sort_rows(sheet, query, stop);
    };
    view.filtering = cx.run(work, [](SheetView& now, SheetCx& in, std::optional<std::vector<uint32_t>> rows) {
        if (!rows) return;
        // The search is put off, not its result: the edit may change which rows match.
        if (now.editing) return now.after_edit.push_back(run_row_filter);
        show_rows(now, std::make_shared<const std::vector<uint32_t>>(*std::move(rows)));
        refresh_chart(now, in);
        in.notify();
    });
}

// calculate() comes first, so that the filter begun below waits for the new values. After a
// structural change the filter's row numbers point at other rows, so it is dropped and made anew.
// After a plain edit it stays, and a row that no longer matches isn't taken from under the cursor.
void follow_table(SheetView& view, SheetCx& cx, bool structural) {
    calculate(view, cx);
    if (structural) {
        if (!view.values_known) view.values.reset();  // other rows had them
        if (view.row_filter) {
            show_all_rows(view);
            refresh_row_filter(view, cx, true);
        }
    }
    refresh_grid(view);
    cx.notify();
}

}  // namespace

void show_all_rows(SheetView& view) {
    if (view.row_filter) show_rows(view, nullptr);
}

// For changes made in the view. Those from the disk go straight to follow_table(), as the file has
// them already.
void note_sheet_changed(SheetView& view, SheetCx& cx, bool structural) {
    follow_table(view, cx, structural);
    view.file->schedule_autosave();
}

void apply_change_on_disk(SheetView& view, SheetCx& cx, const RowsChange& change) {
    if (change.removed == 0 && change.inserted.empty()) return;
    // Signed, as rows may become fewer: with first 3, two removed and none inserted, the cursor
    // goes from row 7 to 5, while one in row 2 stays.
    const double moved = static_cast<double>(change.inserted.size()) - static_cast<double>(change.removed);
    const size_t behind = change.first + change.removed;
    // Under a filter the cursor and the scroll position count rows as they show, which the table's
    // row numbers don't fit.
    if (!view.row_filter) {
        for (GridPlace* place : {&view.cursor, &view.anchor})
            if (place->row >= behind)
                place->row = static_cast<size_t>(static_cast<double>(place->row) + moved);
        if (view.layout.scroll_y / kRowHeight >= static_cast<double>(behind))
            view.layout.scroll_y += moved * kRowHeight;
    }
    view.table.replace_rows(change.first, change.removed, change.inserted);
    follow_table(view, cx, true);
}

// Of a table that was edited the old values show until the new ones come.
void calculate(SheetView& view, SheetCx& cx) {
    ++view.version;
    // The cut cells are views into the text of the rows and mustn't outlive a change of it.
    view.cut_rows.clear();
    view.values_known = false;
    if (!view.table.rows().formulas()) {
        view.calculating = {};
        view.values.reset();
        return take_values(view, cx);
    }
    const SheetLayout& layout = view.layout;
    // The rows in view, with one to spare: scroll_y 260 and height 520 give 10 to 31.
    const auto first_row = static_cast<size_t>(layout.scroll_y / kRowHeight);
    const size_t last_row = first_row + static_cast<size_t>(layout.height / kRowHeight) + 1;
    view.calculating = cx.run(
        [rows = view.table.rows(), first_row, last_row, version = view.version,
         weak = cx.weak()](const Cancel& stop) {
            return evaluate_formulas(rows, first_row, last_row, stop, [&](SharedValues so_far) {
                // Values found so far are handed from the worker to the window's thread. The view
                // may be gone by then, hence the weak handle.
                ui::post([weak, version, so_far = std::move(so_far)] {
                    weak.update([&](SheetView& now, SheetCx& in) {
                        // A posted step may arrive late: after another edit, or after the whole
                        // result, which it would overwrite with less.
                        if (now.version != version || now.values_known) return;
                        now.values = so_far;
                        in.notify();
                    });
                });
            });
        },
        [](SheetView& now, SheetCx& in, SharedValues values) {
            now.values = std::move(values);
            take_values(now, in);
        });
}

// Steps that wait outlive an edit and then run with the newer values; loading a table drops them.
void with_values(SheetView& view, SheetCx& cx, SheetStep step) {
    if (view.values_known)
        step(view, cx);
    else
        view.waiting.push_back(std::move(step));
}

void refresh_row_filter(SheetView& view, SheetCx& cx, bool at_once) {
    // With nothing to filter or sort by, a search under way is dropped and the rows return without
    // the pause.
    if (!is_set(row_query(view))) {
        view.filtering = {};
        show_all_rows(view);
        refresh_chart(view, cx);
        return cx.notify();
    }
    // A newer one takes the place of this, also while it waits.
    view.filtering = cx.after(at_once ? 0ms : kTypingPause,
                              [](SheetView& now, SheetCx& in) { with_values(now, in, run_row_filter); });
}

void refresh_chart(SheetView& view, SheetCx& cx) {
    if (!view.chart) return;
    view.chart->hovered.reset();
    if (!view.chart->value) {
        view.charting = {};
        view.chart->series = {};
        return;
    }
    // Dropped before the values are looked at, so a series of older rows can't arrive meanwhile.
    // The old one stays drawn until the new one comes.
    view.charting = {};
    if (!view.values_known) return;  // they begin it anew
    view.charting = cx.run([sheet = view.snapshot(), shown = view.shown(), column = *view.chart->value](
                               const Cancel& stop) { return chart_series(sheet, shown, column, stop); },
                           [](SheetView& now, SheetCx& in, std::optional<ChartSeries> series) {
                               // The chart may have been closed while the worker was busy.
                               if (!series || !now.chart) return;
                               now.chart->series = *std::move(series);
                               now.chart->hovered.reset();
                               in.notify();
                           });
}

void refresh_totals(SheetView& view, SheetCx& cx) {
    SheetView::Totals& totals = view.totals;
    // Nothing to do where the same table, selection and filter have been counted or are being
    // counted.
    if (totals.version == view.version && totals.cursor == view.cursor && totals.anchor == view.anchor &&
        totals.filter == view.row_filter.get() && (totals.known || view.totalling))
        return;
    totals = {
        view.version, view.cursor, view.anchor, view.row_filter.get(), is_formula(view.cell(view.cursor)),
        {},           false};
    view.totalling = {};
    const GridPlace first = view.selection_begin(), last = view.selection_end();
    const size_t rows = last.row - first.row + 1, columns = last.column - first.column + 1;
    // One cell needs no sum. The sides are checked by themselves too, as the product of huge ones
    // could wrap round.
    if (rows * columns < 2 || rows > kCountedCells || columns > kCountedCells ||
        rows * columns > kCountedCells) {
        totals.known = true;
        return;
    }
    // Leaves `known` false and no task behind, so a later call gets past the check above and
    // counts then.
    if (!view.values_known) return;
    const auto count = [sheet = view.snapshot(), shown = view.shown(), first, last](const Cancel& stop) {
        return selection_totals(sheet, shown, first.row, last.row, first.column, last.column, stop);
    };
    if (rows * columns <= kCountedAtOnce) {
        totals.found = count(Cancel::never()).value_or(SelectionTotals());
        totals.known = true;
        return;
    }
    view.totalling = cx.run(count, [](SheetView& now, SheetCx& in, std::optional<SelectionTotals> found) {
        if (!found) return;
        now.totals.found = *found;
        now.totals.known = true;
        in.notify();
    });
}

void apply_loaded_table(SheetView& view, SheetCx& cx, SheetDocument document) {
    // Compared before the names are moved into the view below.
    const bool same_sheet =
        view.current_sheet == document.selected_table && view.sheet_names == document.table_names;
    view.table = SheetTable(std::move(document.rows), document.format);
    view.header_row = document.header_row;
    view.current_sheet = document.selected_table;
    view.sheet_names = std::move(document.table_names);
    view.notice = std::move(document.notice);
    view.fault = std::move(document.fault);
    view.requested_table = view.current_sheet;
    view.picking = {};
    view.slow_sheet = false;
    view.values.reset();
    view.row_filter.reset();
    // These belong to the old rows. The calculation is replaced by calculate() further down, and
    // the chart's work by refresh_chart().
    for (ui::Task* task : {&view.filtering, &view.sorting, &view.copying}) *task = {};
    view.waiting.clear();
    view.after_edit.clear();
    const size_t columns = view.table.column_count();
    // A reload of the same sheet keeps widths, scroll position, cursor and sort direction.
    // fitting_widths() measures one column more than there are, so three columns may become four
    // without a new measurement.
    const bool keeps_widths =
        same_sheet && !view.column_widths.empty() && view.column_widths.size() >= columns;
    if (!keeps_widths) {
        view.column_widths = fitting_widths(view.table);
        view.layout.scroll_x = view.layout.scroll_y = 0;
        view.cursor = view.anchor = {};
        view.sort_direction = SortDirection::none;
        view.editing = false;
    }
    // One that was just made has the keys.
    if (std::exchange(view.first_load, false))
        view.takes_focus =
            view.editable() && view.table.row_count() <= 1 && columns == 1 && view.table.cell(0, 0).empty();
    // Before the filter, which would otherwise take the old table's values for known.
    calculate(view, cx);
    refresh_grid(view);
    refresh_row_filter(view, cx, true);
    if (view.chart) {
        const auto there = [&](std::optional<size_t> column) { return !column || *column < columns; };
        // The chart keeps its columns over a reload as long as they exist; having no label column
        // is no reason to choose again.
        if (!keeps_widths || !there(view.chart->label) || !there(view.chart->value)) {
            const ChartColumns chosen = choose_chart_columns(view.table.rows(), view.header_row, columns);
            view.chart->label = chosen.label, view.chart->value = chosen.value;
        }
        refresh_chart(view, cx);
    }
    cx.notify();
}

}  // namespace zelk::app
