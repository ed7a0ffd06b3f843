/*
 * Turns the lines of a diff into rows of a given width. Each line gets a gutter with its number
 * and sign, then its text, in which the part that differs from the line it is paired with may have
 * a style of its own; the result is wrapped, and a background goes on to the edge. Pairing looks
 * only at neighbouring runs of deletions and additions of equal length, so nothing is kept from
 * one line to the next.
 */
#include "engine/tui/cards/review_rows.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/tui/composer/text_buffer.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using Kind = DiffLine::Kind;

// Two blanks, five columns for the number, a blank, the sign and a blank. A number of more than
// five digits makes its gutter wider.
constexpr int kGutter = 10;
constexpr size_t kLongestRun = 16;

// How many lines of the same kind stand together there, and where they start; 0 when too many to compare.
struct Run {
    size_t start{}, size{};
};
// Both walks stop once the run is longer than 16, so a long block doesn't cost a full walk for
// each of its lines. With size 0, start may lie inside the run and must not be used.
Run run_around(const std::vector<DiffLine>& lines, size_t at) {
    const Kind kind = lines[at].kind;
    size_t start = at, end = at + 1;
    while (start > 0 && at - start <= kLongestRun && lines[start - 1].kind == kind) --start;
    while (end < lines.size() && end - start <= kLongestRun && lines[end].kind == kind) ++end;
    return {start, end - start > kLongestRun ? 0 : end - start};
}

// The line that this one replaces, or is replaced by.
const DiffLine* partner(const std::vector<DiffLine>& lines, size_t at) {
    const bool added = lines[at].kind == Kind::addition;
    if (!added && lines[at].kind != Kind::deletion) return nullptr;
    const Run run = run_around(lines, at);
    if (run.size == 0 || (added ? run.start == 0 : run.start + run.size == lines.size())) return nullptr;
    const size_t neighbour = added ? run.start - 1 : run.start + run.size;
    if (lines[neighbour].kind != (added ? Kind::deletion : Kind::addition)) return nullptr;
    const Run other = run_around(lines, neighbour);
    return other.size == run.size ? &lines[other.start + (at - run.start)] : nullptr;
}

// What both texts don't begin or end with.
TextRange difference(std::string_view text, std::string_view other) {
    // The shorter length bounds front and back together, so they can't overlap: "aa" against "aaa"
    // has front 2 and back 0.
    const size_t shorter = std::min(text.size(), other.size());
    size_t front = 0, back = 0;
    while (front < shorter && text[front] == other[front]) ++front;
    // Two characters can share their first bytes and differ in the next; the front goes back to a
    // whole character, as the back does below.
    front = utf8_prefix(text, front).size();
    while (back < shorter - front && text[text.size() - 1 - back] == other[other.size() - 1 - back]) ++back;
    while (back > 0 && (text[text.size() - back] & 0xc0) == 0x80) --back;
    return {front, text.size() - back};
}

Line gutter_of(const DiffLine& line, const Theme& theme) {
    if (line.kind == Kind::notice) return {{std::string(9, ' '), {}, {}}};
    const auto& shown = line.new_line ? line.new_line : line.old_line;
    const std::string number = shown ? std::to_string(*shown) : std::string();
    const bool added = line.kind == Kind::addition, removed = line.kind == Kind::deletion;
    const Style& marker = added ? theme.added_marker : removed ? theme.removed_marker : theme.dim;
    const char* sign = added ? "+" : removed ? "-" : line.kind == Kind::elision ? "⋯" : " ";
    return {{"  " + std::string(5 - std::min<size_t>(number.size(), 5), ' ') + number + " " + sign + " ",
             marker,
             {}}};
}

Line text_of(const std::vector<DiffLine>& lines, size_t at, const Theme& theme) {
    const DiffLine& line = lines[at];
    const bool added = line.kind == Kind::addition, removed = line.kind == Kind::deletion;
    const Style& plain = added ? theme.added : removed ? theme.removed : theme.dim;
    const Style& word = added ? theme.added_word : theme.removed_word;
    TextRange changed;
    // Without a style for words the search is spared. A line neither added nor removed has the
    // removed style in word, but no partner that would bring it into use.
    if (word != Style{})
        if (const DiffLine* other = partner(lines, at)) changed = difference(line.text, other->text);
    Line text;
    auto add = [&](size_t start, size_t end, const Style& style) {
        std::string part =
            printable(std::string_view(line.text).substr(start, end - start), Keep::lines_and_tabs);
        std::ranges::replace(part, '\n', ' ');
        append(text, part, style);
    };
    add(0, changed.start, plain);
    add(changed.start, changed.end, over(plain, word));
    add(changed.end, line.text.size(), plain);
    return text;
}

}  // namespace

std::vector<Line> review_rows(const std::vector<DiffLine>& lines, int columns, const Theme& theme) {
    std::vector<Line> rows;
    for (size_t i = 0; i < lines.size(); ++i) {
        Line gutter = gutter_of(lines[i], theme);
        const Line text = text_of(lines, i, theme);
        std::vector<Line> parts;
        wrap_code_line(text, std::max(columns - std::max(kGutter, line_width(gutter)), 4), parts);
        for (const Line& part : parts) {
            // The first row takes the gutter and leaves blanks in its place for the rows that
            // follow.
            Line row = std::exchange(gutter, {{std::string(kGutter, ' '), {}, {}}});
            row.insert(row.end(), part.begin(), part.end());
            // A coloured band goes on to the end of the row.
            const Style look = text.empty() ? Style{} : Style{.background = text.front().style.background};
            if (look.background != Colour{})
                append(row, std::string(static_cast<size_t>(std::max(columns - line_width(row), 0)), ' '),
                       look);
            rows.push_back(fit_line(std::move(row), columns));
        }
    }
    return rows;
}

}  // namespace zelk::tui
