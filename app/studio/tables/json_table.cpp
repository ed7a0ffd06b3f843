/*
 * Turns JSON text, either one document or one value per line, into a read-only table. The
 * functions below pick which values become rows and hand them to a builder, which gives each new
 * key a column. Since a later row may still add columns, the header is made last and put before
 * the rows. Rows and columns past the limits are dropped and noted in `truncated`, which ends up
 * as the table's notice.
 */
#include <unordered_map>

#include "app/studio/read_document.h"
#include "app/studio/tables/load_table.h"
#include "base/json/json.h"
#include "base/json/values.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostJsonColumns = 256;

// Null gives the same empty cell as a missing key. A string goes in without its quotes, anything
// else as compact JSON, so a nested list stays in one cell.
std::string json_cell_text(json::Value value) {
    if (value.is(json::Kind::null)) return {};
    return data_cell_text(value.is(json::Kind::string) ? std::string(value.text()) : json::compact(value));
}

// Rows of values, each in the columns that it names; a column is there from its first value on.
class JsonTableBuilder {
public:
    bool truncated = false;

    // False: there are as many rows as are shown.
    bool add_row(json::Value value) {
        // The flag is set here only when one more row comes, so a table with exactly kMostDataRows
        // rows does not count as cut.
        if (rows_.size() == kMostDataRows) return truncated = true, false;
        used_ = 0;
        if (value.is(json::Kind::object)) {
            for (const json::Member& member : value.members()) set(member.key, member.value);
        } else if (value.is(json::Kind::array)) {
            // Items go under their place counted from 1: [5,6] puts 5 in column "1" and 6 in
            // column "2".
            size_t place = 0;
            for (const json::Value item : value.items()) set(std::to_string(++place), item);
        } else {
            set("value", value);
        }
        end_row();
        return true;
    }

    // Writes straight to the rows, past `column_index_` and `cells_`, so both columns must be
    // named through name_columns.
    void add_pair(std::string_view key, json::Value value) {
        if (rows_.size() == kMostDataRows) return void(truncated = true);
        rows_.cell(key);
        rows_.cell(json_cell_text(value));
        rows_.end_row();
    }
    void name_columns(std::vector<std::string> names) { columns_ = std::move(names); }

    SheetDocument finish() {
        RowsWriter header(',');
        for (const std::string& column : columns_) header.cell(column);
        header.end_row();
        SheetRows all = header.finish(false);
        all.replace(1, 0, rows_.finish(false));
        return read_only_table(std::move(all), true, truncated);
    }

private:
    void set(std::string_view name, json::Value value) {
        auto known = column_index_.find(std::string(name));
        if (known == column_index_.end()) {
            if (columns_.size() == kMostJsonColumns) return void(truncated = true);
            known = column_index_.emplace(name, columns_.size()).first;
            columns_.emplace_back(name);
        }
        const size_t column = known->second;
        if (cells_.size() <= column) cells_.resize(column + 1);
        // `cells_` is reused, so from `used_` on it may hold text of an earlier row. A row that
        // sets column 0 and then 3 clears 1, 2 and 3 first; going back to column 1 clears nothing.
        for (; used_ <= column; ++used_) cells_[used_].clear();
        cells_[column] = json_cell_text(value);
    }

    void end_row() {
        for (size_t i = 0; i < used_; ++i) rows_.cell(cells_[i]);
        rows_.end_row();
    }

    std::vector<std::string> columns_, cells_;  // `cells_` of the row that is made
    std::unordered_map<std::string, size_t> column_index_;
    size_t used_ = 0;
    RowsWriter rows_{','};
};

std::unexpected<Error> fault_in(const Error& error, std::string_view text, std::optional<size_t> line) {
    if (!line) line = static_cast<size_t>(std::ranges::count(text.substr(0, json::fault_at(text)), '\n')) + 1;
    return fail("SyntaxError", translate("Line {line} is not valid JSON: {error}",
                                         {{"line", std::to_string(*line)}, {"error", json_fault(error)}}));
}

// The text of the first value in the line; what comes behind it is none of it.
std::string_view first_value(std::string_view line) {
    // Brackets inside strings don't count, and a backslash skips the character after it. In
    // {"a":"}"}, the depth is back at 0 at the last brace, so the comma is left out. In 12, 13 the
    // comma ends the value and 12 is returned.
    size_t depth = 0;
    for (size_t at = 0; at < line.size(); ++at) {
        const char c = line[at];
        if (c == '"')
            for (++at; at < line.size() && line[at] != '"'; ++at) at += line[at] == '\\';
        else if (c == '[' || c == '{')
            ++depth;
        else if ((c == ']' || c == '}') && depth > 0)
            --depth;
        else if (depth > 0 || !std::string_view(" \t,").contains(c))
            continue;
        if (depth == 0) return line.substr(0, at + (std::string_view(" \t,").contains(c) ? 0 : 1));
    }
    return line;
}

Result<void> read_lines(std::string_view text, JsonTableBuilder& builder, const Cancel& stop) {
    json::Document document;
    for (size_t number = 1; !text.empty(); ++number) {
        const size_t end = text.find('\n');
        const std::string_view line = trim_white_space(text.substr(0, end));
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
        if (line.empty()) continue;
        auto read = document.read(line);
        // A second try for lines such as {"a":1}, where a comma or other text follows the value.
        if (!read) read = document.read(first_value(line));
        if (!read) return fault_in(read.error(), line, number);
        if (!builder.add_row(document.root())) break;
        if (stop.requested()) return fail("Cancelled");
    }
    return {};
}

// Of an object the longest list of objects is the table, else its members are.
void read_object(json::Value object, JsonTableBuilder& builder) {
    json::Value rows;
    for (const json::Member& member : object.members()) {
        // On equal length the later list wins. One object among the items is enough; the other
        // items become rows too.
        if (!member.value.is(json::Kind::array) || member.value.size() < rows.size()) continue;
        for (const json::Value item : member.value.items()) {
            if (!item.is(json::Kind::object)) continue;
            rows = member.value;
            break;
        }
    }
    if (rows) {
        for (const json::Value row : rows.items())
            if (!builder.add_row(row)) break;
        return;
    }
    builder.name_columns({"key", "value"});
    for (const json::Member& member : object.members()) builder.add_pair(member.key, member.value);
}

}  // namespace

Result<SheetDocument> read_json_table(std::string text, bool lines, bool cut, const Cancel& stop) {
    if (!is_utf8(text)) text = to_valid_utf8(text);
    std::string_view inside = text;
    while (inside.starts_with("\xef\xbb\xbf")) inside.remove_prefix(3);
    inside = trim_white_space(inside);
    JsonTableBuilder builder;
    // Set before the first row, so that a cut made by the caller is told even if all rows fit.
    builder.truncated = cut;
    if (lines) {
        TRY(read_lines(inside, builder, stop));
        return builder.finish();
    }
    const auto document = json::Document::parse(std::string(inside));
    if (!document) return fault_in(document.error(), inside, std::nullopt);
    const json::Value root = document->root();
    if (root.is(json::Kind::object))
        read_object(root, builder);
    else if (!root.is(json::Kind::array))
        builder.add_row(root);
    else
        for (const json::Value row : root.items())
            if (!builder.add_row(row)) break;
    return builder.finish();
}

}  // namespace zelk::app
