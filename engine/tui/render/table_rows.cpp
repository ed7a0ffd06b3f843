/*
 * Lays out a Markdown table in the richest of three forms that the width allows: framed, plain
 * columns, or stacked labels and values. The Table constructor parses the text into a grid of
 * styled cells, and write measures the columns and asks fit_table for widths, first with the room
 * a frame leaves and then with that of plain columns. An empty answer means that the form doesn't
 * fit. The framed and plain forms share row_cells, which wraps and pads the cells so that their
 * lines can be joined side by side; the stacked form needs no widths.
 */
#include "engine/tui/render/table_rows.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/markdown_lines.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

enum class Side : uint8_t { left, right, centre };

// The outer pipes are optional, and an escaped pipe belongs to its cell: "| a | b \| c |" gives
// "a" and "b \| c", with the backslash still there. The views point into the given line.
std::vector<std::string_view> split_cells(std::string_view line) {
    line = trim(line, " \t");
    if (line.starts_with('|')) line.remove_prefix(1);
    if (line.ends_with('|') && !is_escaped(line, line.size() - 1)) line.remove_suffix(1);
    std::vector<std::string_view> cells;
    size_t start = 0;
    // The loop runs one past the end, where the last cell is closed. An empty line therefore gives
    // one empty cell.
    for (size_t at = 0; at <= line.size(); ++at) {
        if (at < line.size() && (line[at] != '|' || is_escaped(line, at))) continue;
        cells.push_back(trim(line.substr(start, at - start), " \t"));
        start = at + 1;
    }
    return cells;
}

// Once built, the grid is rectangular: row 0 is the header, and each row, like sides_, has count_
// entries. The other methods index by that without checks.
class Table {
public:
    Table(std::string_view text, const Theme& theme, const FootnoteNumbers* footnotes) : theme_(theme) {
        bool delimiter = false;
        for (std::string_view line : split(text, '\n')) {
            const auto cells = split_cells(line);
            // The line after the header is taken as the delimiter without a look at what it holds,
            // so the caller must pass a real table. The exchange runs only while the header stands
            // alone, and makes sure that the third line is read as data.
            if (cells_.size() == 1 && !std::exchange(delimiter, true)) {
                // "--:" is right and ":-:" is centre; a lone ":" counts as right, as one colon
                // can't be both ends.
                for (std::string_view cell : cells)
                    sides_.push_back(!cell.ends_with(':')                       ? Side::left
                                     : cell.starts_with(':') && cell.size() > 1 ? Side::centre
                                                                                : Side::right);
                continue;
            }
            std::vector<Line>& row = cells_.emplace_back();
            const Style style{.bold = cells_.size() == 1};
            for (std::string_view source : cells) {
                std::string cell(source);  // it has no pipe without a backslash, in code as well
                // After the erase, at stands on the pipe itself, and the step moves past it.
                for (size_t at = 0; (at = cell.find("\\|", at)) != cell.npos; ++at) cell.erase(at, 1);
                Line& words =
                    row.emplace_back(inline_markdown(cell, theme, {.style = style, .footnotes = footnotes}));
                // How wide a tab is depends on where it lands, which would upset the padding.
                for (Span& span : words) std::ranges::replace(span.text, '\t', ' ');
            }
            count_ = std::max(count_, row.size());
        }
        // Short rows get empty cells, and columns that the delimiter line didn't name become left,
        // the enum's zero value.
        sides_.resize(count_);
        for (auto& row : cells_) row.resize(count_);
    }

    void write(int columns, std::vector<Line>& rows) {
        const std::vector<ColumnNeeds> needs = measure();
        const int count = static_cast<int>(count_);
        // A frame costs three columns for each cell, two spaces and an edge, and one more edge:
        // three cells in 80 columns leave 70 for text.
        if (auto widths = fit_table(needs, columns - 3 * count - 1); !widths.empty())
            return framed(widths, rows);
        // Plain columns cost just the two spaces between neighbours, so the same three cells have
        // 76.
        if (auto widths = fit_table(needs, columns - 2 * count + 2); !widths.empty())
            return plain(widths, rows);
        stacked(columns, rows);
    }

private:
    std::vector<ColumnNeeds> measure() const {
        constexpr int kLong = 20;
        std::vector<ColumnNeeds> needs(count_);
        std::vector<size_t> long_cells(count_);
        for (const auto& row : cells_) {
            for (size_t c = 0; c < count_; ++c) {
                std::string text;
                for (const Span& span : row[c]) text += span.text;
                const int width = display_width(text);
                needs[c].natural = std::max(needs[c].natural, width);
                long_cells[c] += width >= kLong;
                // The header counts as a row here: of four rows, two long cells are enough. The
                // count is compared with the whole table from the start, so the last row settles
                // the answer.
                needs[c].prose = long_cells[c] > 0 && 2 * long_cells[c] >= cells_.size();
                for (std::string_view word : split(text, ' '))
                    needs[c].longest_word = std::max(needs[c].longest_word, display_width(word));
            }
        }
        return needs;
    }

    // The lines of a cell, each filled up to the column's width.
    std::vector<Line> cell(size_t r, size_t c, int width) const {
        std::vector<Line> lines;
        wrap(cells_[r][c], {.columns = width}, lines);
        // The header stays left whatever the delimiter line says.
        const Side side = r == 0 ? Side::left : sides_[c];
        for (Line& line : lines) {
            const int slack = std::max(0, width - line_width(line));
            // An odd slack leaves the larger part behind a centred text: of 5 spaces, 2 go before
            // and 3 after.
            const int before = side == Side::right ? slack : side == Side::centre ? slack / 2 : 0;
            if (before)
                line.insert(line.begin(), Span{std::string(static_cast<size_t>(before), ' '), {}, {}});
            append(line, std::string(static_cast<size_t>(slack - before), ' '), {});
        }
        return lines;
    }

    // Sets height to the lines of the tallest cell, and to 1 even if no cell has any. The others
    // are filled with blank lines of full width, so that whatever stands to their right stays in
    // its column.
    std::vector<std::vector<Line>> row_cells(size_t r, const std::vector<int>& widths, size_t& height) const {
        std::vector<std::vector<Line>> cells;
        height = 1;
        for (size_t c = 0; c < count_; ++c) {
            cells.push_back(cell(r, c, widths[c]));
            height = std::max(height, cells.back().size());
        }
        for (size_t c = 0; c < count_; ++c)
            cells[c].resize(height, Line{Span{std::string(static_cast<size_t>(widths[c]), ' '), {}, {}}});
        return cells;
    }

    void framed(const std::vector<int>& widths, std::vector<Line>& rows) const {
        const Style edge = quiet(theme_.rule);
        auto rule = [&](std::string_view left, std::string_view between, std::string_view right) {
            std::string line(left);
            for (size_t c = 0; c < count_; ++c) {
                if (c) line += between;
                // The two more are the spaces on either side of the cell.
                for (int i = 0; i < widths[c] + 2; ++i) line += "─";
            }
            rows.push_back({{line.append(right), edge, {}}});
        };
        rule("┌", "┬", "┐");
        for (size_t r = 0; r < cells_.size(); ++r) {
            if (r) rule("├", "┼", "┤");
            size_t height = 1;
            const auto cells = row_cells(r, widths, height);
            for (size_t i = 0; i < height; ++i) {
                Line line{{"│", edge, {}}};
                for (size_t c = 0; c < count_; ++c) {
                    append(line, " ", {});
                    for (const Span& span : cells[c][i]) append(line, span.text, span.style, span.link);
                    append(line, " ", {});
                    append(line, "│", edge);
                }
                rows.push_back(std::move(line));
            }
        }
        rule("└", "┴", "┘");
    }

    void plain(const std::vector<int>& widths, std::vector<Line>& rows) const {
        // One wrapped data row puts blank lines between all data rows, so the whole body is built
        // before any of it is written. The header's height doesn't count.
        bool tall = false;
        std::vector<std::vector<Line>> body;
        for (size_t r = 0; r < cells_.size(); ++r) {
            size_t height = 1;
            const auto cells = row_cells(r, widths, height);
            tall |= r > 0 && height > 1;
            std::vector<Line>& lines = body.emplace_back(height);
            for (size_t i = 0; i < height; ++i)
                for (size_t c = 0; c < count_; ++c) {
                    if (c) append(lines[i], "  ", {});
                    for (const Span& span : cells[c][i]) append(lines[i], span.text, span.style, span.link);
                }
        }
        for (size_t r = 0; r < body.size(); ++r) {
            if (r > 1 && tall) rows.emplace_back();
            std::ranges::move(body[r], std::back_inserter(rows));
            if (r) continue;
            std::string rule;
            for (size_t c = 0; c < count_; ++c) {
                if (c) rule += "  ";
                for (int i = 0; i < widths[c]; ++i) rule += "─";
            }
            rows.push_back({{std::move(rule), quiet(theme_.rule), {}}});
        }
    }

    void stacked(int columns, std::vector<Line>& rows) const {
        const Line margin = columns >= 5 ? Line{{"  ", {}, {}}} : Line{};
        // A table without data still shows its labels.
        if (cells_.size() == 1)
            for (const Line& label : cells_[0]) wrap(label, {.columns = columns}, rows);
        for (size_t r = 1; r < cells_.size(); ++r) {
            if (r > 1) {
                std::string rule;
                for (int i = 0; i < columns; ++i) rule += "─";
                rows.push_back({{std::move(rule), quiet(theme_.rule), {}}});
            }
            for (size_t c = 0; c < count_; ++c) {
                Line line = cells_[0][c];
                const Line& value = cells_[r][c];
                // The 2 is for the colon and the space after it. A pair that is too wide gets its
                // label on rows of its own, without a colon, and the value below it.
                if (line_width(line) + line_width(value) + 2 <= columns) {
                    append(line, value.empty() ? ":" : ": ", {});
                    line.insert(line.end(), value.begin(), value.end());
                    rows.push_back(std::move(line));
                    continue;
                }
                wrap(line, {.columns = columns}, rows);
                if (!value.empty()) wrap(value, {.columns = columns, .first = margin, .rest = margin}, rows);
            }
        }
    }

    const Theme& theme_;
    std::vector<std::vector<Line>> cells_;
    std::vector<Side> sides_;
    size_t count_ = 0;
};

}  // namespace

// In the result no column is wider than its natural width or narrower than its least one.
std::vector<int> fit_table(const std::vector<ColumnNeeds>& needs, int room) {
    std::vector<int> widths, least;
    for (const ColumnNeeds& each : needs) {
        widths.push_back(each.natural);
        // The longest word counts as at least 3 and at most 16, but never more than the natural
        // width: a word of 30 gives 16, and a column of width 2 stays at 2.
        least.push_back(std::min(each.natural, std::clamp(each.longest_word, 3, 16)));
    }
    auto sum = [](const std::vector<int>& values) {
        return std::accumulate(values.begin(), values.end(), 0);
    };
    if (room <= 0) return {};
    if (sum(widths) <= room) return widths;
    if (sum(least) > room) return {};
    // Values stay whole where each column of prose still gets its share, or up to 16.
    const int share = room / static_cast<int>(needs.size());
    int whole = 0, least_values = 0;
    for (size_t i = 0; i < needs.size(); ++i) {
        const int prose = std::min(widths[i], std::max(share, 16));
        whole += needs[i].prose ? prose : widths[i];
        least_values += needs[i].prose ? prose : least[i];
    }
    const bool mixed = std::ranges::count(needs, needs[0].prose, &ColumnNeeds::prose) != std::ssize(needs);
    for (size_t i = 0; mixed && i < needs.size(); ++i) {
        // With room for 60, a value column of 20 and prose of 100, the share is 30 and whole is
        // 50. The value column is pinned at 20, and prose alone shrinks, to 40.
        if (whole <= room && !needs[i].prose) least[i] = widths[i];
        // With room for 40, values of 50 whose longest word is 10, and prose of 100, whole is 70
        // but least_values 30. Prose is set to its share of 20, and the values give up the rest,
        // down to 20.
        if (whole > room && least_values <= room && needs[i].prose)
            least[i] = widths[i] = std::min(widths[i], std::max(share, 16));
    }
    // The widest column gives way first.
    for (int excess = sum(widths) - room; excess > 0;) {
        int widest = 0, next = 0, count = 0;
        for (size_t i = 0; i < widths.size(); ++i)
            if (widths[i] > least[i]) widest = std::max(widest, widths[i]);
        for (size_t i = 0; i < widths.size(); ++i) {
            if (widths[i] <= least[i]) continue;
            if (widths[i] == widest)
                ++count, next = std::max(next, least[i]);
            else
                next = std::max(next, widths[i]);
        }
        // The widest columns go down together to the next width or to the highest least among
        // them. Widths of 50, 30 and a fixed 10 in a room of 60 become 30, 30, 10 and then 25, 25,
        // 10. The step of at least 1 deals out a remainder smaller than the number of columns,
        // from the left.
        const int step = std::max(1, std::min(widest - next, excess / std::max(1, count)));
        for (size_t i = 0; i < widths.size() && excess > 0; ++i) {
            if (widths[i] != widest || widths[i] <= least[i]) continue;
            const int less = std::min({step, widths[i] - least[i], excess});
            widths[i] -= less;
            excess -= less;
        }
    }
    return widths;
}

void table_rows(std::string_view table, int columns, const Theme& theme, const FootnoteNumbers* footnotes,
                std::vector<Line>& rows) {
    if (columns > 0) Table(table, theme, footnotes).write(columns, rows);
}

}  // namespace zelk::tui
