#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/date.h"
#include "base/text/display.h"

namespace zelk::cli {

// What the session lists are printed with: columns that fit the terminal, and a little colour.
struct ListingTerminal {
    std::optional<int> width;  // none: nothing is cut
    int64_t now_ms{};
    std::string home;
    bool colour{};
};
ListingTerminal listing_terminal();  // of standard output

enum class TextStyle { none, bold, dim, green, yellow, red };
std::string styled(const ListingTerminal& terminal, TextStyle style, std::string_view text);

struct TableColumn {
    std::string_view name;
    bool right = false;
};
struct TableCell {
    std::string text;
    TextStyle style = TextStyle::none;
    std::string prefix;  // of the first column: the lines of a tree, dim
};
struct TableRow {
    std::vector<TableCell> cells;
    bool blank_line_before = false;
};
// Only the first column gives way to a narrow terminal, down to 20 columns.
std::string table(const ListingTerminal& terminal, const std::vector<TableColumn>& columns,
                  const std::vector<TableRow>& rows);

std::string hint_line(const ListingTerminal& terminal, std::string_view label, std::string_view command);

}  // namespace zelk::cli
