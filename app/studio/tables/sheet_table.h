#pragma once
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/studio/tables/formula.h"
#include "app/studio/tables/sheet_rows.h"

namespace zelk::app {

inline constexpr size_t kMostRows = 500'000, kMostColumns = 1024;  // that can be made
inline constexpr size_t kMostShownColumns = 100'000;  // of a wider row there is only the first part

// How a file writes its rows.
struct SheetFileFormat {
    char delimiter = ',';
    bool crlf = false;             // its first line ended so
    bool trailing_newline = true;  // also behind the last row
    bool byte_order_mark = false;
    bool open_quote = false;  // in its last row: behind others that would take them in
    bool operator==(const SheetFileFormat&) const = default;
};

struct DelimitedText {
    SheetRows rows;
    SheetFileFormat format;
    bool complete = true;  // else there are more rows than a table may have
};
// Any text is a table. The rows are places in it, from the byte `begin` on.
DelimitedText parse_delimited(const SharedText& text, char delimiter, size_t begin = 0);
// The file. Rows that nobody touched are as they were, byte for byte.
std::string write_delimited(const SheetRows& rows, const SheetFileFormat& format);

bool looks_like_header_row(const SheetRows& rows);

// The stretch in which two tables differ: these rows of the older became those.
struct RowsChange {
    size_t first = 0, removed = 0;
    SheetRows inserted;
};
RowsChange find_change(const SheetRows& before, const SheetRows& now);

struct CellEdit {
    size_t row, column;
    std::string text;
};

// A table that is edited, with its history. What works beside it takes a copy of `rows()`.
class SheetTable {
public:
    SheetTable() = default;
    SheetTable(SheetRows rows, SheetFileFormat format);

    const SheetRows& rows() const { return rows_; }
    const SheetFileFormat& format() const { return format_; }
    size_t row_count() const { return rows_.size(); }
    size_t column_count() const { return column_count_; }
    std::string cell(size_t row, size_t column) const;

    // Each is one step of the history, and answers whether anything changed.
    bool apply_cell_edits(std::vector<CellEdit> edits);
    bool clear_cells(const std::vector<uint32_t>& rows, size_t first_column,
                     size_t last_column);  // rows in order
    bool insert_row(size_t at);
    bool insert_column(size_t at);
    bool delete_rows(const std::vector<ReferenceShift::Run>& runs);  // in order, apart from each other
    bool delete_columns(size_t first, size_t count);  // never all; those behind move to their place
    void replace_rows(size_t from, size_t count, const SheetRows& rows);

    // The first row that changed.
    std::optional<size_t> undo();
    std::optional<size_t> redo();

private:
    struct SheetHistoryEntry {
        size_t position = 0;
        SheetRows removed;
        size_t inserted = 0;
        size_t bytes = 0;
    };
    SheetHistoryEntry splice_rows(size_t from, size_t count, const SheetRows& rows);
    SheetRows blank_row() const;
    template <typename Change>
    bool change_rows(const std::vector<uint32_t>& numbers, Change change);

    SheetRows rows_;
    SheetFileFormat format_;
    size_t column_count_ = 1;
    std::deque<SheetHistoryEntry> history_;  // the newest last
    std::vector<SheetHistoryEntry> redo_;
    size_t history_bytes_ = 0;
};

}  // namespace zelk::app
