/*
 * Checks filtering and sorting, and the choice, collection and scaling of chart points, on small
 * tables written out as text with commas. A helper turns the text into a snapshot with its
 * formulas calculated. Expected rows are numbers of the table from 0, so a header is row 0.
 */
#include "app/studio/tables/row_order.h"

#include <gtest/gtest.h>

#include <cmath>

#include "app/studio/tables/chart_points.h"
#include "app/studio/tables/sheet_table.h"

namespace zelk::app {
namespace {

// The rows come first: the number of columns and the values of the formulas are both worked out
// from them.
SheetSnapshot sheet_of(std::string text) {
    SheetSnapshot sheet;
    sheet.rows = parse_delimited(std::make_shared<const std::string>(std::move(text)), ',').rows;
    sheet.column_count = sheet.rows.widest();
    sheet.values = evaluate_formulas(sheet.rows, 0, 0, Cancel::never());
    return sheet;
}
using Rows = std::vector<uint32_t>;

TEST(RowOrder, FiltersByWords) {
    // The formulas of row 4 show 11 and 5. A filter sees these values, so "11" finds the row and
    // "=10" finds none.
    const SheetSnapshot sheet = sheet_of(
        "Unit Price,Name,qty\n"
        "12,\"North, Bob\",5\n"
        "9,Bobby,\" 5.0 \"\n"
        "abc,ÄPFEL north,6\n"
        "=10+1,bob,=2+3\n");
    struct Case {
        std::string filter;
        Rows rows;
    };
    // "name=BOB" wants the whole cell, "name:bob" a part of it. A comma is found within the quoted
    // cell of row 1 but not between two cells, so "12," has no match. The no-break space parts two
    // words as a blank does. No column is called x, so "x=1" is looked for as text.
    for (const Case& c :
         {Case{"unitprice>10 NORTH", {1}}, Case{"unitprice>", {1, 2, 3, 4}}, Case{"unitprice>x", {}},
          Case{"unitprice<12", {2, 4}}, Case{"qty=5", {1, 2, 4}}, Case{"name=BOB", {4}},
          Case{"name:bob", {1, 2, 4}}, Case{"äpfel", {3}}, Case{"=10", {}}, Case{"11", {4}}, Case{"x=1", {}},
          Case{"h,\u00a0b", {1}}, Case{"h,", {1}}, Case{"6", {3}}, Case{"12,", {}}})
        EXPECT_EQ(filter_and_sort_rows(sheet, {.header_row = true, .filter = c.filter}, Cancel::never()),
                  c.rows)
            << c.filter;
    // Without a header the letters name the columns.
    EXPECT_EQ(filter_and_sort_rows(sheet, {.header_row = false, .filter = "b:bob a<10"}, Cancel::never()),
              Rows{2});
}

TEST(RowOrder, SortsNumbersThenTextsThenBlanks) {
    const SheetSnapshot sheet = sheet_of("10\nb\n\n2\nA\n\" \"\n=1+1\n-0\n0\n");
    auto sorted = [&](SortDirection direction) {
        return *filter_and_sort_rows(sheet, {.filter = {}, .direction = direction}, Cancel::never());
    };
    // Rows 3 and 6 both have the value 2 and keep their order in both directions, while -0 and 0
    // change places. The blank rows 2 and 5 stay at the end.
    EXPECT_EQ(sorted(SortDirection::ascending), (Rows{7, 8, 3, 6, 0, 4, 1, 2, 5}));
    EXPECT_EQ(sorted(SortDirection::descending), (Rows{1, 4, 0, 3, 6, 8, 7, 2, 5}));
}

TEST(RowOrder, FormulasMoveWithTheirRow) {
    const SheetSnapshot sheet = sheet_of("n,f\n3,=A2*2\n1,=a$3+A2\n2,x\n");
    const RowQuery query{.header_row = true, .filter = {}, .direction = SortDirection::ascending};
    const SheetRows sorted = *sort_rows(sheet, query, Cancel::never());
    // The row with the 3 goes from the sheet's row 2 to row 4, and so its A2 becomes A4. In the
    // row with the 1, A$3 is held by the dollar sign and A2 is another row's cell, so neither
    // changes.
    EXPECT_EQ(write_delimited(sorted, {}), "1,=A$3+A2\n2,x\n3,=A4*2\n");
    SheetSnapshot again = sheet;
    // Puts the sorted rows back behind the header. Sorting them again moves none, and that gives
    // nothing. The values are still the old ones, but the sorted column has no formulas.
    again.rows.replace(1, 3, sorted);
    EXPECT_FALSE(sort_rows(again, query, Cancel::never()));
}

// Enough for several threads, with many equal keys.
TEST(RowOrder, KeepsEqualRowsInTheirOrder) {
    std::string text;
    // Each number from 0 to 99 comes 500 times, and every third row is made a text by an x. That
    // leaves 33,333 numbers, enough to be sorted in parts and joined, and 16,667 texts, which are
    // sorted at once.
    for (int i = 0; i < 50'000; ++i) text += std::to_string(i * 7919 % 100) + (i % 3 ? "\n" : "x\n");
    const SheetSnapshot sheet = sheet_of(text);
    // A plain second way to the same order: numbers before texts, and numbers filled up with
    // blanks to three places, so that " 9" sorts before "10" as text.
    auto key = [&](uint32_t row) {
        const std::string_view cell = sheet.rows[row].text;
        return std::pair(cell.ends_with('x'), cell.ends_with('x')
                                                  ? std::string(cell)
                                                  : std::string(3 - cell.size(), ' ').append(cell));
    };
    Rows expected(sheet.rows.size());
    for (uint32_t i = 0; i < expected.size(); ++i) expected[i] = i;
    // The row number as the last part of the key keeps equal rows in order without a stable sort.
    std::ranges::sort(expected, {}, [&](uint32_t row) { return std::pair(key(row), row); });
    EXPECT_EQ(
        filter_and_sort_rows(sheet, {.filter = {}, .direction = SortDirection::ascending}, Cancel::never()),
        expected);
}

TEST(ChartPoints, TakesColumnsWorthLookingAt) {
    struct Case {
        std::string text;
        std::optional<size_t> label, value;
    };
    // The years are numbers but are passed over for the sales, and a column of text is preferred
    // as the label. An id serves as label where there is no text, and as the value where it is the
    // only column.
    for (const Case& c :
         {Case{"Year,Sales,Region\n2020,5,n\n2021,6,s\n", 2, 1}, Case{"id,value\n1,5\n2,6\n", 0, 1},
          Case{"id\n1\n2\n", {}, 0}, Case{"a,b\nx,y\n", 0, {}}}) {
        const SheetSnapshot sheet = sheet_of(c.text);
        const ChartColumns chosen = choose_chart_columns(sheet.rows, true, sheet.column_count);
        EXPECT_EQ(chosen.label, c.label) << c.text;
        EXPECT_EQ(chosen.value, c.value) << c.text;
    }
    // The text, the blank, the division by zero and 1e999, which is too large for a double, are
    // the four without a number.
    const SheetSnapshot sheet = sheet_of("v\n3\nx\n\n=1/0\n=2+2\n1e999\n");
    const ShownRows shown{.table_rows = sheet.rows.size(), .header_row = true};
    const ChartSeries series = *chart_series(sheet, shown, 0, Cancel::never());
    EXPECT_EQ(series.values, (std::vector<double>{3, 4}));
    EXPECT_EQ(series.rows, (Rows{1, 5}));
    EXPECT_EQ(series.without_number, 4u);
    // The range is wider than the table's one column; what isn't there adds nothing, and 3 and 4
    // make 7.
    const SelectionTotals totals = *selection_totals(sheet, shown, 0, 5, 0, 3, Cancel::never());
    EXPECT_EQ(totals.sum, 7);
    EXPECT_EQ(totals.count, 2u);
}

TEST(ChartPoints, PutsTicksAtRoundNumbers) {
    // Steps of 5 need three to cover 12, so the axis ends at 15.
    const ChartAxis axis = chart_axis(0, 12, 200);
    EXPECT_EQ(axis.step, 5);
    EXPECT_EQ(axis.last(), 15);
    // With equal ends there is no distance to divide, yet the axis needs some height around the
    // value.
    const ChartAxis flat = chart_axis(.5, .5, 100);
    EXPECT_LE(flat.first, .5);
    EXPECT_GT(flat.last(), .5);
    // The first pair is further apart than a double can hold, the second by the least distance
    // there is. Neither may lead to an endless axis or one without height.
    for (auto [least, most] : {std::pair(-1.7e308, 1.7e308), std::pair(0., 5e-324)}) {
        const ChartAxis far = chart_axis(least, most, 200);
        EXPECT_GT(far.last() - far.first, 0) << most;
        EXPECT_LT(far.last() - far.first, INFINITY) << most;
    }
    EXPECT_EQ(axis_label(25000), "25K");
    EXPECT_EQ(axis_label(1234567), "1.2M");
    EXPECT_EQ(axis_label(-9999), "-9999");
    EXPECT_EQ(axis_label(.123456), "0.1235");
    // 10,000 values for a width of 500 leave at most two points for each place, and the single
    // peak has to be among them. The search by halving needs the points in ascending order.
    std::vector<double> values(10'000, 1);
    values[4321] = 9;
    const std::vector<size_t> line = thinned_line(values, 500);
    EXPECT_LE(line.size(), 1000u);
    EXPECT_TRUE(std::ranges::binary_search(line, 4321u));
}

}  // namespace
}  // namespace zelk::app
