/*
 * Picks the columns of a table that a chart shows, gathers their numbers, and works out the axis,
 * its labels and the points to draw. The numbers are read through shown_number, for the series as
 * for the totals of a selection, so both agree on what a formula is worth. Rows are visited in the
 * order in which they show and turned into rows of the table by ShownRows. Where a Cancel is
 * taken, no result means that the work was stopped, not that there was nothing to find.
 */
#include "app/studio/tables/chart_points.h"

#include <algorithm>
#include <cmath>

#include "app/studio/tables/cells.h"
#include "base/text/cut.h"
#include "base/text/letters.h"

namespace zelk::app {
namespace {

constexpr size_t kSampledRows = 50, kMostChartedRows = 100'000, kMostTicks = 32;

// The number that the grid shows in the cell, to the last digit.
std::optional<double> shown_number(const SheetSnapshot& sheet, size_t row, size_t column,
                                   std::string_view raw, std::string& room) {
    // The quotes go first: a quoted formula is still a formula. Its number comes from the computed
    // values, and without them it has none.
    const std::string_view text = CellWalk::plain_cell(raw, room);
    if (!text.starts_with('=')) return read_cell_number(text);
    const CellValue* value = sheet.values ? sheet.values->find(row, column) : nullptr;
    return value && value->kind == CellValue::number ? std::optional(value->amount) : std::nullopt;
}

// Most of what its first rows hold are numbers.
std::vector<bool> numeric_columns(const SheetRows& rows, bool header_row, size_t column_count) {
    std::vector<size_t> filled(column_count), numbers(column_count);
    std::string room;
    const size_t first = header_row ? 1 : 0;
    rows.each(std::min(first, rows.size()), std::min(first + kSampledRows, rows.size()),
              [&](size_t, SheetRows::Row row) {
                  CellWalk cells(row.text, rows.delimiter());
                  for (size_t column = 0; column < column_count && cells.next(); ++column) {
                      const std::string_view text = cells.text(room);
                      // Blank cells count neither for nor against a column.
                      if (trim_white_space(text).empty()) continue;
                      ++filled[column];
                      // A formula counts as a number unseen, since only the text of the rows is at
                      // hand here.
                      if (text.starts_with('=') || read_cell_number(text)) ++numbers[column];
                  }
              });
    std::vector<bool> numeric(column_count);
    // Four of five are enough (40 >= 40), three of four are not (30 < 32). A column with nothing
    // in its sampled rows isn't numeric.
    for (size_t i = 0; i < column_count; ++i) numeric[i] = filled[i] > 0 && 10 * numbers[i] >= 8 * filled[i];
    return numeric;
}

}  // namespace

// The label is the first column that isn't numeric, the value the first numeric one whose heading
// isn't a mere row name. For "year, sales", both numeric, the value is sales and year becomes the
// label.
ChartColumns choose_chart_columns(const SheetRows& rows, bool header_row, size_t column_count) {
    const std::vector<bool> numeric = numeric_columns(rows, header_row, column_count);
    ChartColumns chosen;
    std::vector<size_t> numbers;
    for (size_t column = 0; column < column_count; ++column) {
        if (numeric[column])
            numbers.push_back(column);
        else if (!chosen.label)
            chosen.label = column;
    }
    if (numbers.empty()) return chosen;
    // A number that only names its row is no value to look at.
    const auto value = std::ranges::find_if(numbers, [&](size_t column) {
        // Row 0 exists here when there is a header: a numeric column has had a filled cell below
        // it.
        return !header_row || !is_one_of(lower_letters(cell_text(rows[0].text, rows.delimiter(), column)),
                                         {"index", "rowid", "year", "id"});
    });
    chosen.value = value == numbers.end() ? numbers[0] : *value;
    // With numbers alone the first serves as label, and the value gives way if it is the same
    // column. A single numeric column stays without a label.
    if (!chosen.label && numbers.size() > 1) {
        chosen.label = numbers[0];
        if (chosen.value == chosen.label) chosen.value = numbers[1];
    }
    return chosen;
}

std::optional<ChartSeries> chart_series(const SheetSnapshot& sheet, const ShownRows& shown, size_t column,
                                        const Cancel& stop) {
    ChartSeries series;
    std::string room;
    // The limit counts places on show, the header's included, so with a header at most 99,999 rows
    // are read.
    const size_t end = std::min(shown.count(), kMostChartedRows);
    for (size_t view_row = shown.header_row ? 1 : 0; view_row < end; ++view_row) {
        // The request to stop is looked up only at every 1024th row, which keeps the loop cheap.
        if ((view_row & 1023) == 0 && stop.requested()) return std::nullopt;
        const std::optional<size_t> row = shown.table_row(view_row);
        if (!row) continue;
        const std::string_view raw = raw_cell(sheet.rows[*row].text, sheet.rows.delimiter(), column);
        const std::optional<double> value = shown_number(sheet, *row, column, raw, room);
        if (!value || !std::isfinite(*value)) {
            ++series.without_number;
            continue;
        }
        // Both lists grow together, so place i of one belongs to place i of the other.
        series.values.push_back(*value);
        series.rows.push_back(static_cast<uint32_t>(*row));
    }
    return series;
}

// Both ends of the range belong to it. Cells without a number are passed over, and `count` tells a
// sum of 0 from a selection that holds no numbers.
std::optional<SelectionTotals> selection_totals(const SheetSnapshot& sheet, const ShownRows& shown,
                                                size_t first_row, size_t last_row, size_t first_column,
                                                size_t last_column, const Cancel& stop) {
    SelectionTotals totals;
    std::string room;
    for (size_t view_row = first_row; view_row <= last_row && view_row < shown.count(); ++view_row) {
        if ((view_row & 1023) == 0 && stop.requested()) return std::nullopt;
        const std::optional<size_t> row = shown.table_row(view_row);
        if (!row) continue;
        CellWalk cells(sheet.rows[*row].text, sheet.rows.delimiter());
        // Cells have no fixed places in the text, so the walk starts at column 0 even for a
        // selection further right.
        for (size_t column = 0; column <= last_column && cells.next(); ++column) {
            if (column < first_column) continue;
            if (const auto value = shown_number(sheet, *row, column, cells.raw(), room))
                totals.sum += *value, ++totals.count;
        }
    }
    return totals;
}

// Takes the smallest step of 1, 2, 5 or 10 times a power of ten that needs about as many steps as
// there is room for. From 0 to 87 at height 200, 5 steps are wanted: 17.4 each, power 10, step 20,
// so 6 ticks from 0 to 100.
ChartAxis chart_axis(double least, double most, float height) {
    constexpr double kFarthest = 4e307, kNearest = 1e-300;  // what lies between can still be told apart
    // With both ends held within this range their difference can't overflow to infinity.
    least = std::clamp(least, -kFarthest, kFarthest), most = std::clamp(most, -kFarthest, kFarthest);
    const double wanted = std::floor(std::clamp(height / 40, 2.f, 5.f));
    const double span = most - least;
    // Equal ends have no span, so the size of the value stands in for it, but at least 1.
    const double rough = (span > kNearest ? span : std::max(std::abs(most), 1.0)) / wanted;
    const double power = std::pow(10, std::floor(std::log10(rough)));
    ChartAxis axis{.first = 0, .step = 10 * power, .ticks = 0};
    // From large to small, so the last one that still fits wins; the 0.999 forgives rounding in
    // the logarithm and the power.
    for (const double nice : {5, 2, 1})
        if (nice * power >= rough * 0.999) axis.step = nice * power;
    // At least one step is kept: where least and most are both 10 and the step is 2, both would
    // fall on 5.
    const double first = std::floor(least / axis.step),
                 last = std::max(std::ceil(most / axis.step), first + 1);
    axis.first = first * axis.step;
    // The difference is bounded before the cast, as a double too large for size_t has no defined
    // conversion.
    axis.ticks = std::min(static_cast<size_t>(std::min(last - first, 1e6)) + 1, kMostTicks);
    return axis;
}

std::string axis_label(double value) {
    struct Unit {
        double from, size;
        const char* sign;
    };
    // The largest unit has to come first. Thousands are shortened only from 10,000 on: 9500 stays
    // "9500", 12345 becomes "12.3K".
    for (const Unit& unit :
         {Unit{1e12, 1e12, "T"}, Unit{1e9, 1e9, "B"}, Unit{1e6, 1e6, "M"}, Unit{1e4, 1e3, "K"}})
        if (std::abs(value) >= unit.from)
            return format_number(std::round(value / unit.size * 10) / 10) + unit.sign;
    return format_number(std::round(value * 1e4) / 1e4);
}

std::vector<size_t> thinned_line(const std::vector<double>& values, size_t pixels) {
    std::vector<size_t> places;
    // Up to two values for each pixel, thinning would save nothing.
    if (values.size() <= 2 * pixels) {
        for (size_t i = 0; i < values.size(); ++i) places.push_back(i);
        return places;
    }
    for (size_t pixel = 0; pixel < pixels; ++pixel) {
        // Multiplying before dividing spreads the remainder: 10 values on 4 pixels are cut at 0,
        // 2, 5 and 7. Each part holds at least two values here, so there is always a least and a
        // most.
        const auto begin = values.begin() + static_cast<long>(values.size() * pixel / pixels),
                   end = values.begin() + static_cast<long>(values.size() * (pixel + 1) / pixels);
        auto [least, most] = std::minmax_element(begin, end);
        // Put in the order of their places, so that the line never runs backwards.
        if (least > most) std::swap(least, most);
        places.push_back(static_cast<size_t>(least - values.begin()));
        if (most != least) places.push_back(static_cast<size_t>(most - values.begin()));
    }
    return places;
}

}  // namespace zelk::app
