/*
 * Filters and sorts the rows of a table and turns rows into text and back. visible_rows gives
 * places in `rows` and not copies, and rows_as_csv takes such places, so an export has the rows
 * and the order of the view. Filters and sorting read cells through cell_key, which lowers ASCII
 * letters, so their case makes no difference.
 */
#include "app/attention/table_rows.h"

#include <algorithm>
#include <numeric>

#include "base/text/cut.h"

namespace zelk::app {
namespace {

using background::AttentionRow;

// A row may have fewer cells than the table has columns; a missing cell counts as empty.
std::string cell_key(const AttentionRow& row, size_t column) {
    return column < row.cells.size() ? lower_ascii(row.cells[column]) : std::string();
}

bool passes(const AttentionRow& row, const TableFilter& filter) {
    const std::string cell = cell_key(row, filter.column), wanted = lower_ascii(filter.value);
    switch (filter.test) {
        case TableFilter::Test::not_empty: return !trim(cell).empty();
        case TableFilter::Test::is: return cell == wanted;
        case TableFilter::Test::contains: break;
    }
    // "contains" looks in the status as well as in the chosen column. An empty value is found in
    // any text, so such a filter lets every row through.
    return cell.contains(wanted) || lower_ascii(row.status).contains(wanted);
}

void add_field(std::string& csv, std::string_view text) {
    if (text.find_first_of(",\"\n\r") == text.npos) {
        csv += text;
        return;
    }
    // A field with a comma, a quote or a line break is put in quotes, and quotes inside are
    // doubled: a "b", c becomes "a ""b"", c".
    csv += '"';
    for (char c : text) csv.append(c == '"' ? 2 : 1, c);
    csv += '"';
}

}  // namespace

bool passes(const AttentionRow& row, const TableQuery& query) {
    // Needed for `match_any`: any_of over no filters is false and would hide every row.
    if (query.filters.empty()) return true;
    auto test = [&](const TableFilter& filter) { return passes(row, filter); };
    return query.match_any ? std::ranges::any_of(query.filters, test)
                           : std::ranges::all_of(query.filters, test);
}

std::vector<size_t> visible_rows(const std::vector<AttentionRow>& rows, const TableQuery& query) {
    std::vector<size_t> shown;
    for (size_t i = 0; i < rows.size(); ++i)
        if (passes(rows[i], query)) shown.push_back(i);
    if (!query.sort_column) return shown;
    // Keys are made once per row, not at each comparison, and are indexed by place in `rows`. They
    // compare as text, so "10" comes before "9".
    std::vector<std::string> keys(rows.size());
    for (size_t i : shown) keys[i] = cell_key(rows[i], *query.sort_column);
    // Stable, so rows with equal keys keep the order of `rows`, in descending order too.
    std::ranges::stable_sort(
        shown, [&](size_t a, size_t b) { return query.descending ? keys[a] > keys[b] : keys[a] < keys[b]; });
    return shown;
}

std::string rows_as_csv(const std::vector<std::string>& columns, std::string_view status_name,
                        const std::vector<AttentionRow>& rows, const std::vector<size_t>& shown) {
    std::string csv;
    for (const std::string& column : columns) {
        add_field(csv, column);
        csv += ',';
    }
    add_field(csv, status_name);
    for (size_t i : shown) {
        csv += '\n';
        for (size_t column = 0; column < columns.size(); ++column) {
            if (column < rows[i].cells.size()) add_field(csv, rows[i].cells[column]);
            // The comma is written for a missing cell too, which keeps the status under its
            // heading: with two columns, a row with the one cell "a" and status "x" gives "a,,x".
            csv += ',';
        }
        add_field(csv, rows[i].status);
    }
    return csv;
}

std::vector<std::string> cells_from_text(std::string_view text, size_t columns) {
    const std::vector<std::string_view> pieces = split(text, '|');
    // There is at least one cell, even for no columns. With two columns "a | b | c" gives "a" and
    // "b", and "a" alone gives "a" and an empty cell.
    std::vector<std::string> cells(std::max<size_t>(columns, 1));
    for (size_t i = 0; i < std::min(cells.size(), pieces.size()); ++i) cells[i] = trim(pieces[i]);
    return cells;
}

}  // namespace zelk::app
