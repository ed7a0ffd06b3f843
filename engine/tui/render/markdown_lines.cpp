/*
 * Tells what a single line of markdown can be: heading, rule, fence, list item, quote, part of a
 * table and so on. The functions keep no state and know nothing of the lines around, so a line can
 * satisfy several of them and the caller's order of asking decides. The texts they find are mostly
 * views into the line and live no longer than it does. Indentation is counted in columns, with tab
 * stops at every fourth; the tests for running text work by ruling out the other kinds.
 */
#include "engine/tui/render/markdown_lines.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk::tui {
namespace {

constexpr std::string_view kBlanks = " \t";
bool blank(char c) { return c == ' ' || c == '\t'; }
size_t count_of(std::string_view text, char c) { return std::ranges::count(text, c); }
// A tab reaches to the next multiple of 4, so at column 1 it counts 3.
size_t step(char c, size_t column) { return c == '\t' ? 4 - column % 4 : 1; }

// `rest` must begin with the blank behind the marker. `column` is where the text starts: for "1.
// a" the marker takes 2, the blank makes 3 and the second blank 4.
ListItem item_behind(size_t indent, std::string_view number, size_t marker, std::string_view rest) {
    ListItem item{indent, number, rest.substr(1), indent + marker};
    item.column += step(rest[0], item.column);
    // In an item without text further blanks don't count; the test also guarantees that the loop
    // meets a character to stop at.
    if (!is_blank(item.text))
        for (size_t i = 0; blank(item.text[i]); ++i) item.column += step(item.text[i], item.column);
    return item;
}

}  // namespace

bool is_blank(std::string_view line) { return line.find_first_not_of(kBlanks) == std::string_view::npos; }

std::string_view skip_blanks(std::string_view line) {
    return line.substr(std::min(line.find_first_not_of(kBlanks), line.size()));
}

size_t indent_of(std::string_view line) {
    size_t column = 0;
    for (size_t i = 0; i < line.size() && blank(line[i]); ++i) column += step(line[i], column);
    return column;
}

// A tab may reach beyond `most`, and the surplus comes back as blanks: taking 2 columns from a
// leading tab leaves 2 blanks.
std::string without_indent(std::string_view line, size_t most) {
    size_t at = 0, column = 0;
    for (; column < most && at < line.size() && blank(line[at]); ++at) column += step(line[at], column);
    return std::string(column - std::min(column, most), ' ').append(line.substr(at));
}

bool is_punctuation(char c) {
    return (c >= '!' && c <= '/') || (c >= ':' && c <= '@') || (c >= '[' && c <= '`') ||
           (c >= '{' && c <= '~');
}

// Backslashes escape each other in pairs, so only an odd number directly before the sign escapes
// it.
bool is_escaped(std::string_view text, size_t at) {
    if (at == 0 || at >= text.size() || !is_punctuation(text[at])) return false;
    size_t slashes = 0;
    while (slashes < at && text[at - 1 - slashes] == '\\') ++slashes;
    return slashes % 2 == 1;
}

std::optional<Heading> heading(std::string_view line) {
    const size_t indent = line.find_first_not_of(' ');
    if (indent == std::string_view::npos || indent > 3) return std::nullopt;
    line.remove_prefix(indent);
    const size_t level = std::min(line.find_first_not_of('#'), line.size());
    if (level < 1 || level > 6 || level == line.size() || line[level] != ' ') return std::nullopt;
    std::string_view text = trim(line.substr(level + 1), kBlanks);
    const size_t last = text.find_last_not_of('#');  // "## Title ##"
    if (last == std::string_view::npos)
        text = {};
    else if (last + 1 < text.size() && blank(text[last]))
        text = trim(text.substr(0, last), kBlanks);
    return Heading{static_cast<int>(level), text};
}

// 1 for equal signs, 2 for dashes, 0 for anything else or a mixture. "---" also passes is_rule(),
// so the line above has to decide between them.
int underline_level(std::string_view line) {
    const size_t equal = count_of(line, '='), dash = count_of(line, '-');
    const size_t blanks = std::ranges::count_if(line, blank);
    if (equal + dash == 0 || (equal && dash) || equal + dash + blanks != line.size()) return 0;
    return equal ? 1 : 2;
}

// "* * *" is a rule here but also passes list_item(), so a caller that wants the rule must ask for
// it first.
bool is_rule(std::string_view line) {
    line = skip_blanks(line);
    if (line.empty() || !std::string_view("*-_").contains(line[0])) return false;
    const size_t marks = count_of(line, line[0]);
    return marks >= 3 && marks + std::ranges::count_if(line, blank) == line.size();
}

std::optional<Fence> fence(std::string_view line) {
    std::string_view rest = skip_blanks(line);
    if (rest.empty() || (rest[0] != '`' && rest[0] != '~')) return std::nullopt;
    const size_t length = std::min(rest.find_first_not_of(rest[0]), rest.size());
    if (length < 3) return std::nullopt;
    std::string_view info = skip_blanks(rest.substr(length));
    if (rest[0] == '`' && info.contains('`')) return std::nullopt;  // code within a line
    // Only the first word behind the marks is kept, so "```cpp x" names "cpp".
    return Fence{rest[0], length, indent_of(line), info.substr(0, info.find_first_of(kBlanks))};
}

// The end may be longer than the beginning, but must be of the same character with nothing except
// blanks behind it.
bool ends_fence(std::string_view line, char character, size_t length) {
    line = skip_blanks(line);
    const size_t marks = std::min(line.find_first_not_of(character), line.size());
    return marks >= length && is_blank(line.substr(marks));
}

std::optional<ListItem> list_item(std::string_view line) {
    constexpr std::string_view kDot = "•";
    std::string_view rest = skip_blanks(line);
    if (rest.empty() || is_letter(rest[0])) return std::nullopt;  // as most are
    size_t marker = rest.starts_with(kDot) ? kDot.size() : 0;
    if (std::string_view("*+-").contains(rest[0])) marker = 1;
    if (marker && marker < rest.size() && blank(rest[marker]))
        return item_behind(indent_of(line), {}, 1, rest.substr(marker));
    size_t digits = 0;
    while (digits < rest.size() && is_digit(rest[digits])) ++digits;
    // Nine digits keep the number within 32 bits. A number without a blank behind its sign, as in
    // "1.5", begins no item.
    if (digits < 1 || digits > 9 || digits + 1 >= rest.size() ||
        (rest[digits] != '.' && rest[digits] != ')') || !blank(rest[digits + 1]))
        return std::nullopt;
    return item_behind(indent_of(line), rest.substr(0, digits + 1), digits + 1, rest.substr(digits + 1));
}

std::optional<Quote> quote(std::string_view line, int deepest) {
    Quote found{.indent = std::min(line.find_first_not_of(' '), line.size()), .text = {}};
    found.text = line.substr(found.indent);
    // Each level takes one '>' and the blank behind it, so "> > a" has depth 2 and text "a", while
    // ">>" is no quote. Levels beyond `deepest` stay in the text.
    while (found.depth < deepest && found.text.starts_with('>') &&
           (found.text.size() == 1 || found.text[1] == ' ')) {
        found.text.remove_prefix(std::min<size_t>(2, found.text.size()));
        ++found.depth;
    }
    if (!found.depth) return std::nullopt;
    return found;
}

bool has_pipe(std::string_view line) {
    for (size_t at = line.find('|'); at != std::string_view::npos; at = line.find('|', at + 1))
        if (!is_escaped(line, at)) return true;
    return false;
}

bool is_table_delimiter(std::string_view line) {
    return line.find_first_not_of("-:| \t") == std::string_view::npos && line.contains('-') &&
           line.contains('|');
}

// Stricter than continues_quote(): a line that is indented, begins with a colon or could underline
// a heading doesn't count.
bool is_paragraph(std::string_view line) {
    return !line.empty() && !blank(line[0]) && line[0] != ':' && continues_quote(line) &&
           !underline_level(line);
}

bool continues_quote(std::string_view line) {
    // This shortcut holds only as long as none of the tests below, apart from has_pipe(), accepts
    // a line that begins with a letter.
    if (!line.empty() && is_letter(line[0])) return !has_pipe(line);  // as most do; nothing else begins so
    return !is_blank(line) && !quote(line) && !heading(line) && !list_item(line) && !fence(line) &&
           !has_pipe(line) && !is_rule(line);
}

std::optional<std::string_view> definition(std::string_view line) {
    if (line.size() < 3 || line[0] != ':' || !blank(line[1])) return std::nullopt;
    std::string_view text = skip_blanks(line.substr(1));
    if (text.empty()) return std::nullopt;
    return text;
}

std::optional<FootnoteStart> footnote_start(std::string_view line) {
    if (line.size() <= 5 || !line.starts_with("[^")) return std::nullopt;
    const size_t end = line.find(']');
    // An `end` below 3 would mean an empty name. The colon must follow at once, which also keeps
    // `end` + 2 within the line.
    if (end == std::string_view::npos || end < 3 || !line.substr(end + 1).starts_with(':'))
        return std::nullopt;
    std::string_view text = skip_blanks(line.substr(end + 2));
    if (text.empty()) return std::nullopt;
    return FootnoteStart{line.substr(2, end - 2), text};
}

}  // namespace zelk::tui
