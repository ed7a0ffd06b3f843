/*
 * Lays out the session lists as tables, measured in display columns and not in bytes. The widest
 * cell of each column is found first, the first column is then narrowed if the terminal is too
 * small, and the header and rows are printed with the same widths. What is known of the terminal
 * is gathered once and handed to each function that needs it.
 */
#include "engine/cli/sessions/table.h"

#include <fmt/format.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/sync/date.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/width.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"

namespace zelk::cli {
namespace {

constexpr int kNarrowest = 20;

int width_of(const TableCell& cell) { return display_width(cell.prefix) + display_width(cell.text); }

// A negative count gives no blanks; cast to size_t as it is, it would ask for an enormous string.
std::string blanks(int count) { return std::string(static_cast<size_t>(std::max(count, 0)), ' '); }

std::string row_line(const ListingTerminal& terminal, const std::vector<TableColumn>& columns,
                     const std::vector<int>& widths, const std::vector<TableCell>& cells) {
    // Empty cells at the end are dropped, so that the line doesn't end in blanks.
    size_t count = cells.size();
    while (count > 0 && cells[count - 1].text.empty() && cells[count - 1].prefix.empty()) --count;
    std::string line;
    for (size_t i = 0; i < count; ++i) {
        const TableCell& cell = cells[i];
        bool last = i + 1 == count;
        if (i == 0) {
            line += styled(terminal, TextStyle::dim, cell.prefix);
            // The prefix is never cut; the text gets what the prefix leaves of the column.
            int room = std::max(widths[0] - display_width(cell.prefix), 0);
            std::string text = cell.text;
            // One column is kept for the "…": with room for 20, a longer text keeps 19.
            if (display_width(text) > room)
                text = std::string(fit_columns(text, std::max(room - 1, 0))) + "…";
            line += styled(terminal, cell.style, text);
            if (!last) line += blanks(room - display_width(text));
            continue;
        }
        // Measured on the bare text, because the codes that styled() adds take no columns.
        std::string padding = blanks(widths[i] - width_of(cell));
        line += "  ";
        if (columns[i].right) line += padding;
        line += styled(terminal, cell.style, cell.text);
        if (!columns[i].right && !last) line += padding;
    }
    return line + "\n";
}

}  // namespace

ListingTerminal listing_terminal() {
    ListingTerminal terminal{.now_ms = wall_ms(), .home = home_folder()};
    // Where colour isn't wanted the width stays unset too, so the lists are printed there uncut.
    if (!wants_colour(STDOUT_FILENO)) return terminal;
    terminal.colour = true;
    winsize size{};
    // Zero columns means that the terminal doesn't know its size, and is treated like no width.
    if (::ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col) terminal.width = size.ws_col;
    return terminal;
}

std::string styled(const ListingTerminal& terminal, TextStyle style, std::string_view text) {
    constexpr auto kStarts = enum_table<TextStyle, std::string_view>({{TextStyle::none, ""},
                                                                      {TextStyle::bold, "\x1b[1m"},
                                                                      {TextStyle::dim, "\x1b[2m"},
                                                                      {TextStyle::green, "\x1b[32m"},
                                                                      {TextStyle::yellow, "\x1b[33m"},
                                                                      {TextStyle::red, "\x1b[31m"}});
    // Empty text gets no codes, so nothing invisible is printed for an empty prefix.
    if (!terminal.colour || style == TextStyle::none || text.empty()) return std::string(text);
    return fmt::format("{}{}\x1b[0m", kStarts[style], text);
}

// Needs at least one column, and in each row exactly one cell per column, since cells and widths
// are looked up by the same index.
std::string table(const ListingTerminal& terminal, const std::vector<TableColumn>& columns,
                  const std::vector<TableRow>& rows) {
    std::vector<int> widths;
    std::vector<TableCell> names;
    for (size_t i = 0; i < columns.size(); ++i) {
        int width = display_width(columns[i].name);
        for (const TableRow& row : rows) width = std::max(width, width_of(row.cells[i]));
        widths.push_back(width);
        names.push_back({std::string(columns[i].name), TextStyle::dim});
    }
    if (terminal.width) {
        int others = 0;
        for (size_t i = 1; i < widths.size(); ++i) others += widths[i] + 2;
        // Each other column costs its width and two blanks. If they take 42 of 80, a title of 50
        // is cut to 38; of 50 columns only 8 would be left, so it gets 20. A first column narrower
        // than 20 is its own floor.
        int room = std::max(*terminal.width - others, std::min(widths[0], kNarrowest));
        widths[0] = std::min(widths[0], room);
    }
    std::string out = row_line(terminal, columns, widths, names);
    for (const TableRow& row : rows) {
        if (row.blank_line_before) out += "\n";
        out += row_line(terminal, columns, widths, row.cells);
    }
    return out;
}

std::string hint_line(const ListingTerminal& terminal, std::string_view label, std::string_view command) {
    // The label is filled up to 18 characters so that commands line up; it must be shorter to
    // leave a gap.
    return styled(terminal, TextStyle::dim, fmt::format("{:<18}{}", label, command)) + "\n";
}

}  // namespace zelk::cli
