/*
 * Feeds arbitrary bytes to the table code and aborts as soon as a promise is broken. The sources
 * are included directly, so they build as one unit with the fuzz target. try_table() reads the
 * bytes, checks that they are written back unchanged, edits, sorts, charts and deletes, then
 * undoes it all and compares with the input again. The same bytes also go through the JSON reader,
 * where nothing but a crash counts as failure.
 */
#include <cstdint>
#include <cstdlib>

#include "app/studio/read_document.cpp"
#include "app/studio/tables/cells.cpp"
#include "app/studio/tables/chart_points.cpp"
#include "app/studio/tables/formula.cpp"
#include "app/studio/tables/formula_values.cpp"
#include "app/studio/tables/json_table.cpp"
#include "app/studio/tables/row_order.cpp"
#include "app/studio/tables/sheet_rows.cpp"
#include "app/studio/tables/sheet_table.cpp"

namespace zelk::app {
namespace {

void expect(bool holds) {
    // Unlike assert, this also stops builds that define NDEBUG, and the fuzzer keeps the input
    // that led here.
    if (!holds) std::abort();
}

// Any text is a table that is saved as it was, and is the same again after everything was undone.
void try_table(std::string bytes, char delimiter) {
    const auto text = std::make_shared<const std::string>(std::move(bytes));
    DelimitedText read = parse_delimited(text, delimiter);
    SheetTable table(std::move(read.rows), read.format);
    expect(write_delimited(table.rows(), table.format()) == *text);
    const size_t rows = table.row_count(), columns = table.column_count();
    table.insert_column(columns / 2);
    table.insert_row(rows / 2);
    // After the two insertions the last row is `rows` and the last column `columns`. So the second
    // edit is one row below the table: with 4 rows and 2 columns at first, it goes to row 5,
    // column 2.
    table.apply_cell_edits({{rows / 3, columns / 3, "=A1+SUM(A1:C3)"}, {rows + 1, columns, "x"}});
    SheetFileFormat format = table.format();
    // Ending every row lets an empty last row be counted when the text is read again. This changes
    // a copy; the table keeps its own format for the comparison at the end.
    format.trailing_newline = true, format.byte_order_mark = false;
    const std::string edited = write_delimited(table.rows(), format);
    expect(parse_delimited(std::make_shared<const std::string>(edited), delimiter).rows.size() ==
           table.row_count());

    SheetSnapshot sheet{table.rows(), table.column_count(),
                        evaluate_formulas(table.rows(), 0, 9, Cancel::never())};
    // The filter comes from the input itself, so odd filter texts are tried, too.
    const RowQuery query{.header_row = true,
                         .filter = table.cell(1, 0).substr(0, 20),
                         .sort_column = columns / 2,
                         .direction = SortDirection::descending};
    expect(filter_and_sort_rows(sheet, query, Cancel::never())->size() <= table.row_count());
    if (const auto sorted = sort_rows(sheet, query, Cancel::never())) {
        // The header isn't among the sorted rows: a table of 5 rows gives 4, which go back in from
        // row 1.
        expect(sorted->size() + 1 == table.row_count());
        table.replace_rows(1, sorted->size(), *sorted);
    }
    const ShownRows shown{.table_rows = table.row_count()};
    (void)chart_series(sheet, shown,
                       choose_chart_columns(table.rows(), true, table.column_count()).value.value_or(0),
                       Cancel::never());
    table.delete_columns(columns / 4, 2);
    table.delete_rows({{0, 1}, {table.row_count() - 1, 1}});
    // Goes on until undo() reports that no step is left.
    while (table.undo()) {}
    expect(write_delimited(table.rows(), table.format()) == *text);
}

}  // namespace

// Of load_table.cpp, which reads files.
SheetDocument read_only_table(SheetRows rows, bool header_row, bool) {
    SheetDocument document;
    document.rows = std::move(rows), document.header_row = header_row;
    return document;
}
std::string data_cell_text(std::string_view text) { return std::string(text.substr(0, 2000)); }

}  // namespace zelk::app

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    // The size picks the delimiter, so no input byte is spent on it: 5 bytes are read with commas,
    // 6 with tabs.
    zelk::app::try_table(text, size % 2 ? ',' : '\t');
    (void)zelk::app::read_json_table(text, size % 2 != 0, false, zelk::Cancel::never());
    return 0;
}
