#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "app/studio/tables/row_order.h"

// What a chart of a table shows, and how it is cut to the room that it has.
namespace zelk::app {

struct ChartColumns {
    std::optional<size_t> label, value;
};
ChartColumns choose_chart_columns(const SheetRows& rows, bool header_row, size_t column_count);

struct ChartSeries {
    std::vector<double> values;
    std::vector<uint32_t> rows;  // of the table, one for each value
    size_t without_number = 0;   // rows that were left out
};
// In the order in which the rows show; of the first hundred thousand.
std::optional<ChartSeries> chart_series(const SheetSnapshot& sheet, const ShownRows& shown, size_t column,
                                        const Cancel& stop);

struct SelectionTotals {
    double sum = 0;
    size_t count = 0;
};
std::optional<SelectionTotals> selection_totals(const SheetSnapshot& sheet, const ShownRows& shown,
                                                size_t first_row, size_t last_row, size_t first_column,
                                                size_t last_column, const Cancel& stop);

struct ChartAxis {
    double first = 0, step = 1;
    size_t ticks = 0;
    double last() const { return first + step * static_cast<double>(ticks - 1); }
};
ChartAxis chart_axis(double least, double most, float height);
std::string axis_label(double value);  // 12.3K

// The places of the values that a line of so many pixels shows: the least and the most of each pixel.
std::vector<size_t> thinned_line(const std::vector<double>& values, size_t pixels);

}  // namespace zelk::app
