#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

// What an office file says, without its looks: for reading, never for writing.
namespace zelk::app {

struct OfficeCell {
    uint32_t row = 0, column = 0;  // from 0 on
    std::string_view text;         // as the file has it
    std::string_view formula;      // begins with "="; empty: none
};

struct OfficeSheet {
    std::string name;
    std::vector<OfficeCell> cells;     // those that hold something, by row and column
    std::vector<uint32_t> row_begins;  // the first of each row's cells, and where the last row ends
    size_t columns = 0;                // of the widest row
    bool has_more = false;             // it goes on beyond the limits

    size_t rows() const { return row_begins.empty() ? 0 : row_begins.size() - 1; }
    std::span<const OfficeCell> row(size_t i) const {
        return std::span(cells).subspan(row_begins[i], row_begins[i + 1] - row_begins[i]);
    }
    OfficeCell cell(size_t row, size_t column) const;  // an empty one where there is none
};

struct OfficeWorkbook {
    std::vector<OfficeSheet> sheets;    // never empty
    std::shared_ptr<const void> texts;  // what their views point into
};

struct PdfDocument {
    size_t page_count = 0;              // 0: not known
    std::string path, file_url;         // of the file itself, links followed
    std::vector<std::string> snippets;  // what can be read without drawing a page
    uint64_t file_size = 0;
};

struct DocBlock {
    enum Kind : uint8_t { heading, paragraph, list_item, table };
    Kind kind = paragraph;
    uint8_t level = 0;  // of a heading: 1 to 3
    std::string text;
    std::vector<std::vector<std::string>> rows;  // of a table; each may have another number of cells
};
struct WordDocument {
    std::vector<DocBlock> blocks;
};

struct Slide {
    std::string title;
    std::vector<std::string> lines;
    size_t number = 0;  // from 1 on; one that couldn't be read leaves a gap
};
struct SlideDeck {
    std::vector<Slide> slides;  // never empty
};

struct OfficeDocument {
    std::string file_name;
    std::variant<PdfDocument, OfficeWorkbook, WordDocument, SlideDeck> holds;
};

// How much is read of an xlsx file. The rest isn't even unpacked.
struct SheetLimits {
    static constexpr size_t kAll = SIZE_MAX;
    size_t rows = 250, columns = 40;
    size_t only = kAll;  // this sheet, or the last when there are fewer; of the others just the names
};

// "xlsx", "csv", "tsv", "docx", "pptx" or "pdf", in any case.
bool is_office_document_path(std::string_view path);

// Reads the file by its ending, on the caller's thread. An error's text is a sentence to show in its place.
Result<OfficeDocument> load_office_document(const std::string& path, const SheetLimits& limits = {},
                                            const Cancel& cancel = Cancel::never());

// A workbook of one sheet that has these rows.
OfficeDocument build_table_document(std::string title, const std::vector<std::vector<std::string>>& rows);

}  // namespace zelk::app
