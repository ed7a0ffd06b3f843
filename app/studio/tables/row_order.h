#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/studio/tables/formula_values.h"

// Which rows of a table show, and in which order. All of this works beside the window, on a snapshot.
namespace zelk::app {

enum class SortDirection : uint8_t { ascending, descending, none };

// Which row of the table each row of the view is.
struct ShownRows {
    size_t table_rows = 0;
    bool header_row = false;                              // the first one is always the first here, too
    std::shared_ptr<const std::vector<uint32_t>> only{};  // those behind it, in their order; none: all

    size_t count() const { return only ? only->size() + (header_row ? 1 : 0) : table_rows; }
    std::optional<size_t> table_row(size_t row) const {
        if (!only || (row == 0 && header_row)) return row < table_rows ? std::optional(row) : std::nullopt;
        row -= header_row ? 1 : 0;
        return row < only->size() && (*only)[row] < table_rows ? std::optional<size_t>((*only)[row])
                                                               : std::nullopt;
    }
};

struct RowQuery {
    bool header_row = false;  // the first row is none of those looked for
    std::string filter;
    size_t sort_column = 0;
    SortDirection direction = SortDirection::none;
};
// The numbers of the rows; nothing where it was cancelled.
std::optional<std::vector<uint32_t>> filter_and_sort_rows(const SheetSnapshot& sheet, const RowQuery& query,
                                                          const Cancel& stop);

// The rows behind the header in their new order, with formulas that follow them; nothing where none moves or
// it was cancelled.
std::optional<SheetRows> sort_rows(const SheetSnapshot& sheet, const RowQuery& query, const Cancel& stop);

}  // namespace zelk::app
