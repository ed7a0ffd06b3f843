#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/studio/tables/sheet_table.h"
#include "base/crypto/hash.h"
#include "base/error.h"
#include "base/sync/cancel.h"

// Files as tables: those with delimiters to edit; JSON, workbooks and databases to read.
namespace zelk::app {

struct SheetDocument {
    SheetRows rows;
    SheetFileFormat format{};
    bool header_row = false;
    std::vector<std::string> table_names{};  // of a database's tables or a workbook's sheets
    size_t selected_table = 0;
    std::optional<std::string> read_only_reason{};  // none: it can be edited
    std::optional<std::string> notice{};            // shown below it
    std::optional<std::string> fault{};             // why this one can't be read, while the file's others can
    std::optional<Digest> digest{};                 // of a file that was read whole and can be edited
};

constexpr size_t kNoTableChosen = SIZE_MAX;

// By the name's ending. An error's text is a sentence for the person.
Result<SheetDocument> load_sheet_document(const std::string& path, size_t requested_table,
                                          const Cancel& stop);

// Of these kinds, whatever the file is called.
Result<SheetDocument> read_json_table(std::string text, bool lines, bool cut, const Cancel& stop);
Result<SheetDocument> load_database_table(const std::string& path, size_t requested_table,
                                          const Cancel& stop);

// Tables that are only read, from rows behind a header.
constexpr size_t kMostDataRows = 100'000, kMostDataBytes = 32 << 20;
SheetDocument read_only_table(SheetRows rows, bool header_row, bool cut);
std::string data_cell_text(std::string_view text);  // no longer than people read

}  // namespace zelk::app
