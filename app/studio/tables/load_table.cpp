/*
 * Loads a file as a table, with the reader chosen by the file's ending. Delimited text can stay
 * editable: it keeps its format and a digest of its text, but only if it was read whole, parsed
 * completely and is valid UTF-8. Workbooks and JSON go through read_only_table instead, which sets
 * the reason that bars editing. A table that was cut carries a notice of how many rows are shown.
 */
#include "app/studio/tables/load_table.h"

#include <algorithm>
#include <atomic>
#include <filesystem>

#include "app/office/office_document.h"
#include "app/studio/read_document.h"
#include "base/files/path.h"
#include "base/sync/workers.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostDelimitedBytes = 24 << 20, kMostWorkbookBytes = 32 << 20, kMostJsonBytes = 32 << 20;
constexpr size_t kSeparatorBytes = 16'384, kMostCellBytes = 2000;
constexpr int kSeparatorLines = 5;
constexpr std::string_view kMark = "\xef\xbb\xbf";
constexpr Phrase kNoTable = "This file type can't be shown as a table"_t;

// Counts separators outside quotes over the first lines; a doubled quote flips the state twice and
// so changes nothing. For a;b;c and then 1,5;2;3 there are 4 semicolons against 1 comma, so the
// semicolon wins. Without any separator the answer is a comma.
char find_delimiter(std::string_view text) {
    size_t tabs = 0, commas = 0, semicolons = 0;
    bool quoted = false;
    int lines = 0;
    for (const char c : text.substr(0, kSeparatorBytes)) {
        if (c == '"') quoted = !quoted;
        if (quoted) continue;
        tabs += c == '\t', commas += c == ',', semicolons += c == ';';
        if (c == '\n' && ++lines == kSeparatorLines) break;
    }
    if (semicolons > commas && semicolons >= tabs) return ';';
    return tabs > commas ? '\t' : ',';
}

size_t marks_size(std::string_view text) {
    size_t size = 0;
    while (text.substr(size).starts_with(kMark)) size += kMark.size();
    return size;
}

// The header row is not counted: 101 rows with one give 100. The test for an empty table keeps 0 -
// 1 from wrapping around.
std::string first_rows_notice(const SheetRows& rows, bool header_row) {
    const size_t shown = rows.size() - (header_row && !rows.empty() ? 1 : 0);
    return translate("Showing the first {n} rows", {{"n", std::to_string(shown)}});
}

Result<SheetDocument> load_delimited(const std::string& path, bool tabs) {
    FilePrefix file = TRY(read_file_prefix(path, kMostDelimitedBytes));
    // The byte limit may fall inside a character, and the half that is left would make good text
    // fail the UTF-8 test.
    if (!file.whole) file.bytes.resize(utf8_prefix(file.bytes, file.bytes.size()).size());
    const bool is_text = is_utf8(file.bytes);
    if (!is_text) file.bytes = to_valid_utf8(file.bytes);
    const auto text = std::make_shared<const std::string>(std::move(file.bytes));
    const size_t marks = is_text ? (text->starts_with(kMark) ? kMark.size() : 0) : marks_size(*text);

    SheetDocument document;
    const bool editable = is_text && file.whole;
    const auto read = [&] {
        const char delimiter = tabs ? '\t' : find_delimiter(std::string_view(*text).substr(marks));
        DelimitedText parsed = parse_delimited(text, delimiter, marks);
        document.rows = std::move(parsed.rows);
        document.format = parsed.format;
        document.format.byte_order_mark = is_text && marks > 0;
        // The last row may have been cut midway. It has to go before the header is judged and the
        // rows are counted for the notice.
        if (!file.whole && !document.rows.empty())
            document.rows.replace(document.rows.size() - 1, 1, SheetRows());
        if (!file.whole || !parsed.complete)
            document.read_only_reason =
                translate("This file is large, so only the first part is shown and it can't be edited here");
        else if (!is_text)
            document.read_only_reason = translate("This file is not UTF-8 text, so it can't be edited here");
        document.header_row = looks_like_header_row(document.rows);
        if (!file.whole || !parsed.complete)
            document.notice = first_rows_notice(document.rows, document.header_row);
    };
    // The digest takes as long as all else: both are done at once.
    std::atomic<int> next = 0;
    // Both pieces only read `text` and write different members of `document`, so they can run side
    // by side. A single worker takes both in turn, and the second then does nothing.
    run_workers(editable ? 2 : 1, [&](unsigned) {
        for (int piece; (piece = next++) < 2;) {
            if (piece == 0) read();
            if (piece == 1 && editable) document.digest = sha256(*text);
        }
    });
    // Only parsing shows whether the table is complete, so the digest may have been made for one
    // that turns out read-only.
    if (document.read_only_reason) document.digest.reset();
    return document;
}

Result<SheetDocument> load_workbook(const std::string& path, size_t requested_table, const Cancel& stop) {
    std::error_code error;
    const uintmax_t size = std::filesystem::file_size(path, error);
    if (error) return fail_errno(error.value());
    if (size > kMostWorkbookBytes)
        return fail("FileTooBig", translate("This file is too large to open here"));
    const SheetLimits limits{.rows = kMostDataRows,
                             .columns = kMostColumns,
                             .only = std::min(requested_table, SheetLimits::kAll - 1)};
    const OfficeDocument read = TRY(load_office_document(path, limits, stop));
    const auto* workbook = std::get_if<OfficeWorkbook>(&read.holds);
    if (!workbook) return fail("NotATable", translate(kNoTable));
    // A number past the end picks the last sheet: with 3 sheets, 7 becomes index 2.
    const size_t selected = std::min(requested_table, workbook->sheets.size() - 1);
    const OfficeSheet& sheet = workbook->sheets[selected];
    RowsWriter rows(',');
    for (size_t row = 0; row < sheet.rows(); ++row) {
        size_t column = 0;
        for (const OfficeCell& cell : sheet.row(row)) {
            // The cells of a row may skip columns, so gaps are filled: after column 0, a cell in
            // column 3 gets two empty ones before it. This needs the cells in order of column.
            for (; column < cell.column; ++column) rows.cell({});
            rows.cell(cell.text);
            ++column;
        }
        rows.end_row();
    }
    SheetDocument document = read_only_table(rows.finish(false), false, sheet.has_more);
    document.header_row = looks_like_header_row(document.rows);
    document.selected_table = selected;
    for (const OfficeSheet& other : workbook->sheets) document.table_names.push_back(other.name);
    return document;
}

Result<SheetDocument> load_json(const std::string& path, bool lines, const Cancel& stop) {
    FilePrefix file = TRY(read_file_prefix(path, kMostJsonBytes));
    if (!file.whole) {
        // A single document cut midway can't be parsed, while separate lines stay good up to the
        // last newline.
        if (!lines) return fail("FileTooBig", translate("This file is too large to open here"));
        // Without a newline, npos + 1 wraps to 0 and nothing is left.
        file.bytes.resize(file.bytes.rfind('\n') + 1);
    }
    return read_json_table(std::move(file.bytes), lines, !file.whole, stop);
}

}  // namespace

Result<SheetDocument> load_sheet_document(const std::string& path, size_t requested_table,
                                          const Cancel& stop) {
    const std::string ending = lower_ascii(file_ending(path));
    if (ending == "csv" || ending == "tsv") return load_delimited(path, ending == "tsv");
    if (ending == "xlsx") return load_workbook(path, requested_table, stop);
    if (ending == "json") return load_json(path, false, stop);
    if (ending == "jsonl" || ending == "ndjson") return load_json(path, true, stop);
    if (is_sqlite_path(path)) return load_database_table(path, requested_table, stop);
    return fail("NotATable", translate(kNoTable));
}

SheetDocument read_only_table(SheetRows rows, bool header_row, bool cut) {
    SheetDocument document;
    document.rows = std::move(rows);
    document.header_row = header_row;
    document.read_only_reason = translate("Read only");
    if (cut) document.notice = first_rows_notice(document.rows, true);
    return document;
}

// The cut falls between characters and the ellipsis comes on top of the limit, so a shortened cell
// can take up to 2003 bytes.
std::string data_cell_text(std::string_view text) {
    if (text.size() <= kMostCellBytes) return std::string(text);
    return std::string(utf8_prefix(text, kMostCellBytes)).append("…");
}

}  // namespace zelk::app
