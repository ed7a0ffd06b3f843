#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "app/studio/tables/formula.h"
#include "app/studio/tables/sheet_rows.h"
#include "base/sync/cancel.h"

namespace zelk::app {

struct CellValue {
    enum Kind : uint8_t { unknown, empty, number, text, error };
    Kind kind = unknown;
    CellError fault = CellError::value;
    double amount = 0;
    const std::string* words = nullptr;  // lives as long as the table's values

    std::string shown() const;  // as the grid has it
};

// What the formulas of a table say. Where there are none, nothing is kept.
class FormulaValues {
public:
    // Nothing for a cell that holds no formula.
    const CellValue* find(size_t row, size_t column) const;

private:
    friend class FormulaRun;
    struct Cell {
        uint32_t row, column;
        auto operator<=>(const Cell&) const = default;
    };
    std::vector<Cell> cells_;  // from the first row on, each from left to right
    std::vector<CellValue> values_;
    std::shared_ptr<std::deque<std::string>> texts_ = std::make_shared<std::deque<std::string>>();
};
using SharedValues = std::shared_ptr<const FormulaValues>;

// A table as it was at one moment, for work beside it. `values` knows them all.
struct SheetSnapshot {
    SheetRows rows;
    size_t column_count = 1;
    SharedValues values;

    // What the grid shows in the row's cell: a formula's value. Good for as long as `room` stays.
    std::string_view display_text(size_t row, size_t column, std::string_view raw, std::string& room) const;
};

// Works them all out, those of the rows from `first` to `last` before the others. While it takes long,
// `so_far` gets what is known by then; unknown values are among it. Nothing where it was cancelled.
SharedValues evaluate_formulas(const SheetRows& rows, size_t first, size_t last, const Cancel& stop,
                               const std::function<void(SharedValues)>& so_far = {});

}  // namespace zelk::app
