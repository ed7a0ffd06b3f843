#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "app/studio/studio_view.h"
#include "app/studio/tables/chart_points.h"
#include "app/studio/tables/load_table.h"
#include "ui/input/text_input.h"

// A table beside the conversation: a grid to edit, to filter and to sort, with a chart below it. What takes
// long is done on workers, on copies of the rows; what is drawn is what is known.
namespace zelk::app {

struct GridPlace {  // in rows and columns as they show
    size_t row = 0, column = 0;
    bool operator==(const GridPlace&) const = default;
};

constexpr float kRowHeight = 26, kLetterHeight = 22, kDefaultWidth = 88;

struct SheetLayout {
    std::vector<double> column_offsets{0};  // of the left edges, and the right end
    size_t sticky_rows = 0, visible_rows = 0;
    double scroll_x = 0, scroll_y = 0;
    float width = 0, height = 0, gutter = 32;  // `gutter`: of the row numbers

    size_t columns() const { return column_offsets.size() - 1; }
    float band() const { return kLetterHeight + kRowHeight * static_cast<float>(sticky_rows); }
    double room() const { return std::max(0.f, height - band()); }  // for rows that scroll
    double most_scroll_x() const { return std::max(0., column_offsets.back() + gutter + 24 - width); }
    double most_scroll_y() const {
        return std::max(0., static_cast<double>(visible_rows - sticky_rows) * kRowHeight + 12 - room());
    }
    size_t column_at(double x) const;  // of the cells' area; past the end: the number of columns
    double row_top(size_t row) const;  // in the grid
};

struct GridDrag {
    enum Kind : uint8_t { none, cells, rows, columns, column_resize, scrollbar };
    Kind kind = none;
    size_t column = 0;
    float grab = 0;  // where it was taken
};

struct SheetChart {
    std::optional<size_t> label, value;  // columns; without a label the rows' numbers are
    bool line = false;
    std::optional<size_t> hovered;
    ChartSeries series;
};

// The cells of a row that are in view. Cut out once: a row may be very long.
struct CutRow {
    size_t first = 0;
    std::vector<std::string_view> cells;
    std::vector<uint32_t> marks;  // where each 256th cell begins
};

struct SheetView;
using SheetCx = ui::Cx<SheetView>;
using SheetStep = std::function<void(SheetView&, SheetCx&)>;

struct SheetView {
    std::shared_ptr<DocumentFile> file;
    SheetTable table;
    std::vector<std::string> sheet_names;
    size_t current_sheet = 0, requested_table = kNoTableChosen;
    std::optional<std::string> notice, fault;
    bool slow_sheet = false;  // another one was chosen, and takes its time
    ui::Task picking;
    bool header_row = false;

    GridPlace cursor, anchor;  // the selection lies between them
    std::vector<float> column_widths;
    SheetLayout layout;
    GridDrag drag;
    ui::Task drag_scroll;    // while the pointer is held outside the grid
    bool over_edge = false;  // the pointer could move a column's edge
    std::string open_menu;
    ui::Scroll menu_scroll;
    ui::Focus grid_focus;
    bool first_load = true, takes_focus = false;

    std::shared_ptr<ui::TextClient> typing;  // what an input method writes where no cell is open yet
    ui::Entity<ui::TextInput> cell_editor, filter_input;
    ui::Subscription filter_changed;
    bool editing = false, filter_open = false;

    size_t sort_column = 0;  // of a table that is only read: its rows stay where they are
    SortDirection sort_direction = SortDirection::none;
    std::shared_ptr<const std::vector<uint32_t>> row_filter;  // none: all rows, in their order
    std::optional<SheetChart> chart;

    uint64_t version = 0;  // of the table
    SharedValues values;   // may be those of an earlier version, or not whole
    bool values_known = true;
    std::vector<SheetStep> waiting;     // for the values
    std::vector<SheetStep> after_edit;  // what would put another row under the cell that is open
    struct Totals {
        uint64_t version = 0;
        GridPlace cursor, anchor;
        const void* filter = nullptr;
        bool formula = false;  // in the cell under the cursor
        SelectionTotals found;
        bool known = false;
    } totals;
    ui::Task calculating, filtering, sorting, charting, totalling, copying;

    std::unordered_map<const char*, CutRow> cut_rows;

    bool editable() const { return file->state().editable(); }
    ShownRows shown() const { return {table.row_count(), header_row, row_filter}; }
    SheetSnapshot snapshot() const { return {table.rows(), table.column_count(), values}; }
    std::string cell(GridPlace place) const;
    GridPlace selection_begin() const;
    GridPlace selection_end() const;  // the last cell of it
};

std::string column_title(const SheetView& view, size_t column);

// Operations of the grid. Those that change the table do nothing where it is only read.
void refresh_grid(SheetView& view);
void scroll_to_cell(SheetView& view, bool to_row = true, bool to_column = true);
constexpr long kFar = 1L << 40;
void move_cursor(SheetView& view, long rows, long columns, bool extend);
void set_cursor(SheetView& view, GridPlace place);
void select_all_cells(SheetView& view);
void begin_cell_edit(SheetView& view, SheetCx& cx, std::optional<std::string> typed = {});
void commit_cell_edit(SheetView& view, SheetCx& cx, long rows = 0, long columns = 0);
void drop_cell_edit(SheetView& view, SheetCx& cx);
void copy_selection(SheetView& view, SheetCx& cx, bool cut = false);
void paste_cells(SheetView& view, SheetCx& cx);
void clear_selection(SheetView& view, SheetCx& cx);
void sort_rows(SheetView& view, SheetCx& cx, SortDirection direction);
void insert_row(SheetView& view, SheetCx& cx, size_t below);
void insert_column(SheetView& view, SheetCx& cx, size_t after);
void delete_selected_rows(SheetView& view, SheetCx& cx);
void delete_selected_columns(SheetView& view, SheetCx& cx);
void undo_redo(SheetView& view, SheetCx& cx, bool redo);
void toggle_header_row(SheetView& view, SheetCx& cx);
void set_filter_open(SheetView& view, SheetCx& cx, bool open);

// What goes on beside the window (sheet_work.cpp).
void note_sheet_changed(SheetView& view, SheetCx& cx, bool structural);
void calculate(SheetView& view, SheetCx& cx);
void with_values(SheetView& view, SheetCx& cx, SheetStep step);  // at once where all are known
void show_all_rows(SheetView& view);
void refresh_row_filter(SheetView& view, SheetCx& cx, bool at_once = false);
void refresh_chart(SheetView& view, SheetCx& cx);
void refresh_totals(SheetView& view, SheetCx& cx);
void apply_loaded_table(SheetView& view, SheetCx& cx, SheetDocument document);
// The file was changed by others: a step of the history, like one's own. The cursor stays in its row.
void apply_change_on_disk(SheetView& view, SheetCx& cx, const RowsChange& change);

// The parts of the picture.
ui::Element sheet_grid(SheetView& view, SheetCx& cx);
std::shared_ptr<ui::TextClient> grid_typing(const ui::Weak<SheetView>& view);
ui::Element sheet_chart(SheetView& view, SheetCx& cx);
// Named rows under the button that opened them.
ui::Element sheet_popover(SheetView& view, SheetCx& cx, std::string_view id, std::vector<ui::Element> rows,
                          ui::Overlay::Corner side = ui::Overlay::bottom_right);

StudioView open_sheet_view(const std::string& path);

}  // namespace zelk::app
