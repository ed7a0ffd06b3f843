#include "engine/tui/screen/row_writer.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "base/process/environment.h"
#include "base/text/width.h"
#include "engine/terminal/sgr.h"

namespace zelk::tui {

namespace {

bool is_blank(std::string_view text, const Span& span) {
    const Style& style = span.style;
    return text == " " && style.background == Colour{} && !style.underline && !style.strike &&
           !style.inverse && span.link.empty();
}

}  // namespace

struct RowWriter::Cell {
    std::string_view text;
    int column{}, columns{};
    const Span* span{};

    bool operator==(const Cell& other) const {
        return text == other.text && column == other.column && span->style == other.span->style &&
               span->link == other.span->link;
    }
    // Terminals disagree about the columns of such characters: a row that has one is written anew.
    bool is_doubtful() const {
        constexpr unsigned char kIcons = 0xee;  // from here on: those of patched fonts, which may take two
        return columns != 1 || text.size() > 3 || static_cast<unsigned char>(text[0]) >= kIcons;
    }
};

namespace {

bool may_be_link(std::string_view link) {
    return !link.empty() && link.size() <= 2048 &&
           std::ranges::none_of(link, [](unsigned char c) { return c < 0x21 || c >= 0x7f; });
}

}  // namespace

Colours colours_of_terminal() {
    if (!environment_variable("NO_COLOR").empty()) return Colours::none;
    std::string_view colours = environment_variable("COLORTERM");
    if (colours.contains("truecolor") || colours.contains("24bit")) return Colours::exact;
    // GNU screen reads each number of an exact colour as a wish of its own: dim, or another colour.
    const bool in_screen =
        environment_variable("TERM").starts_with("screen") && environment_variable("TMUX").empty();
    return in_screen || environment_variable("TERM_PROGRAM") == "Apple_Terminal" ? Colours::indexed
                                                                                 : Colours::exact;
}

// Terminals that cut them off are few.
bool breaks_rows_anew() {
    if (!environment_variable("TMUX").empty()) return true;
    return environment_variable("XTERM_VERSION").empty() &&
           !environment_variable("TERM").starts_with("screen") && environment_variable("TERM") != "linux";
}

int height_of(const Line& line, int columns) {
    int column = 0, end = 0;
    for (const Span& span : line) {
        for (size_t at = 0; at < span.text.size();) {
            const WidthStep step = width_step(span.text, at);
            column += step.columns;
            if (!is_blank(std::string_view(span.text).substr(at, step.size), span)) end = column;
            at += step.size;
        }
    }
    return std::max((end + columns - 1) / columns, 1);
}

// Spans are safe when they come here. That no control character gets through is checked all the same: it
// would be the terminal that obeys it. Blanks at the end are left out: a narrower window would break them
// off.
std::vector<RowWriter::Cell> RowWriter::cells_of(const Line& line) const {
    std::vector<Cell> cells = all_cells_of(line);
    while (!cells.empty() && is_blank(cells.back().text, *cells.back().span)) cells.pop_back();
    return cells;
}

std::vector<RowWriter::Cell> RowWriter::all_cells_of(const Line& line) const {
    std::vector<Cell> cells;
    int column = 0;
    for (const Span& span : line) {
        std::string_view text = span.text;
        for (size_t at = 0; at < text.size();) {
            WidthStep step = width_step(text, at);
            if (column + step.columns > columns_) return cells;
            auto byte = static_cast<unsigned char>(text[at]);
            bool control = byte < 0x20 || byte == 0x7f ||
                           (byte == 0xc2 && step.size > 1 && static_cast<unsigned char>(text[at + 1]) < 0xa0);
            if (!control) cells.push_back({text.substr(at, step.size), column, step.columns, &span});
            column += step.columns;
            at += step.size;
        }
    }
    return cells;
}

void RowWriter::change(int row, const Line& shown, const Line& wanted) {
    if (shown == wanted) return;
    std::vector<Cell> before = cells_of(shown), after = cells_of(wanted);
    if (before == after) return;
    auto doubtful = [](const std::vector<Cell>& cells) {
        return std::ranges::any_of(cells, [](const Cell& cell) { return cell.is_doubtful(); });
    };
    // tmux counts cells that were cleared behind a text, and breaks such a row in a narrower window: what got
    // shorter is written anew, too.
    if (before.size() > after.size() || doubtful(before) || doubtful(after)) {
        plain();
        move(0, row);
        out_ += "\x1b[K";
        for (const Cell& cell : after) put(cell);
        set_link({});
        return;
    }
    // Here each cell has one column.
    size_t first = std::ranges::mismatch(before, after).in1 - before.begin();
    size_t last = after.size();
    if (at_) {  // in case that another row is there now
        first = 0;
    } else if (before.size() == after.size()) {
        while (last > first && before[last - 1] == after[last - 1]) --last;
    }
    move(static_cast<int>(first), row);
    for (size_t i = first; i < last; ++i) put(after[i]);
    set_link({});  // its text goes with the row
}

void RowWriter::write(const Line& line) {
    for (const Cell& cell : cells_of(line)) put(cell);
    plain();
}

void RowWriter::put(const Cell& cell) {
    Style style = cell.span->style;
    for (Colour* colour : {&style.text, &style.background}) {
        if (colours_ == Colours::none)
            *colour = {};
        else if (colours_ == Colours::indexed)
            *colour = terminal::nearest_indexed(*colour);
    }
    terminal::append_sgr(out_, pen_, style);
    pen_ = style;
    if (cell.span->link != link_) set_link(cell.span->link);
    out_ += cell.text;
}

void RowWriter::set_link(std::string_view link) {
    bool open = may_be_link(link_);
    link_ = link;
    if (may_be_link(link))
        fmt::format_to(std::back_inserter(out_), "\x1b]8;;{}\x1b\\", link);
    else if (open)
        out_ += "\x1b]8;;\x1b\\";
}

std::string RowWriter::way_to(int column, int row) {
    highest_ = std::min(highest_, row);
    if (!at_) return fmt::format("\x1b[{};{}H", row + 1, column + 1);
    const int down = row - std::exchange(*at_, row);
    // A terminal that gets lower may drop the rows below the cursor. Line feeds bring them back.
    return (down < 0 ? fmt::format("\x1b[{}A", -down) : std::string(down, '\n')) +
           fmt::format("\x1b[{}G", column + 1);
}

void RowWriter::plain() {
    terminal::append_sgr(out_, pen_, {});
    pen_ = {};
    set_link({});
}

}  // namespace zelk::tui
