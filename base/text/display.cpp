/*
 * Makes text from anywhere fit to be shown: what would be invisible, steer a terminal or turn the
 * text around becomes a visible escape. DisplayCell decides this for one character, and
 * `printable` and `cut_printable` walk the text cell by cell. The functions for single lines build
 * on these two and add their own limits in columns, bytes or blanks. Markup has its own escapes
 * and doesn't go through the cells.
 */
#include "base/text/display.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/plain_run.h"
#include "base/text/utf8.h"
#include "base/text/width.h"

namespace zelk {
namespace {

// With the fillers of Hangul, which count as letters: a name in code may consist of them.
bool is_hidden(char32_t c) {
    // The controls below 0x20 and 0x7f aren't listed, since DisplayCell tests for them itself.
    return (c >= 0x80 && c <= 0x9f) || c == 0xad || c == 0x61c || c == 0x115f || c == 0x1160 ||
           (c >= 0x200b && c <= 0x200f) || (c >= 0x2028 && c <= 0x202e) || (c >= 0x2060 && c <= 0x206f) ||
           c == 0x3164 || c == 0xfeff || c == 0xffa0 || (c >= 0xe0000 && c <= 0xe007f) ||
           (c >= 0xe0100 && c <= 0xe01ef);
}

// None of these from 0x80 on is hidden as well, so they pass through `printable` unchanged and
// whole_line can still count them.
bool looks_blank(char32_t c) {
    constexpr char32_t kBlankBraille = 0x2800;
    return is_white_space(c) || c == 0xa0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200a) || c == 0x202f ||
           c == 0x205f || c == 0x3000 || c == kBlankBraille;
}

// Embeddings, overrides and isolates: they can show a path from its end.
bool turns_text(char32_t c) { return (c >= 0x202a && c <= 0x202e) || (c >= 0x2066 && c <= 0x2069); }

}  // namespace

// A character that can be shown stays a view into `text`, which has to outlive the cell; only
// escapes are written to the cell's own buffer.
DisplayCell::DisplayCell(std::string_view text, size_t at) {
    Utf8Step step = utf8_step(text, at);
    size = step.size;
    char32_t c = step.character;
    if (step.valid && c >= 0x20 && c != 0x7f && !is_hidden(c)) {
        as_is_ = text.substr(at, size);
    } else if (size > 0) {
        char* end = step.valid && c >= 0x80
                        ? fmt::format_to(escape_, "\\u{{{:04x}}}", static_cast<uint32_t>(c))
                        : fmt::format_to(escape_, "\\x{:02x}", static_cast<uint32_t>(c));
        escape_size_ = static_cast<uint8_t>(end - escape_);
    }
}

std::string printable(std::string_view text, Keep keep) {
    std::string out;
    out.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        if (size_t plain = plain_run(text, at)) {
            out += text.substr(at, plain);
            at += plain;
            continue;
        }
        char c = text[at];
        // A carriage return counts only right before a line feed. It is then dropped, and the line
        // feed is kept in the next round; a lone one becomes \x0d.
        bool line_end = c == '\n' || (c == '\r' && at + 1 < text.size() && text[at + 1] == '\n');
        if ((keep != Keep::nothing && line_end) || (keep >= Keep::lines_and_tabs && c == '\t')) {
            if (c != '\r') out += c;
            at++;
            continue;
        }
        DisplayCell cell(text, at);
        const char32_t character = utf8_step(text, at).character;
        // Prose keeps hidden characters such as the joiners inside emoji, but not those that turn
        // the text. Asking for more than one byte leaves single bytes to their escape.
        const bool as_is =
            keep == Keep::prose && cell.size > 1 && character >= 0xa0 && !turns_text(character);
        out += as_is ? text.substr(at, cell.size) : cell.shown();
        at += cell.size;
    }
    return out;
}

std::string one_line(std::string_view text, int columns) {
    if (columns <= 0) return {};
    // Otherwise a line end at the close of the text would turn into a blank below and take up a
    // column.
    text = trim(text, "\r\n");
    // Enough for any line that is seen, so that a long text costs no more than a short one.
    std::string_view start = utf8_prefix(text, 256 + 16 * static_cast<size_t>(columns));
    std::string line = printable(start, Keep::lines_and_tabs);
    std::ranges::replace_if(line, [](char c) { return c == '\n' || c == '\t'; }, ' ');
    // Both conditions are needed: a shortened start can fit the columns, by many characters of no
    // width for instance, and still lack the rest of the text. One column is set aside for the
    // "…".
    if (start.size() == text.size() && display_width(line) <= columns) return line;
    return std::string(fit_columns(line, columns - 1)) + "…";
}

// Bytes and characters are counted apart, because a blank such as U+3000 takes three bytes:
// callers move on by the one and report the other.
BlankRun blanks_at(std::string_view text, size_t at) {
    BlankRun run;
    for (Utf8Step step; (step = utf8_step(text, at)).valid && looks_blank(step.character); at += step.size) {
        run.bytes += step.size;
        ++run.characters;
    }
    return run;
}

std::string whole_line(std::string_view text) {
    constexpr size_t kMostBlanks = 20;
    // Escaping comes first, so tabs and line ends are already visible and don't count as blanks.
    // 21 blanks in a row become " …21 blanks… ", 20 stay.
    std::string line = printable(text);
    for (size_t at = 0; at < line.size();) {
        const BlankRun blanks = blanks_at(line, at);
        if (blanks.characters > kMostBlanks) {
            const std::string counted = fmt::format(" …{} blanks… ", blanks.characters);
            line.replace(at, blanks.bytes, counted);
            at += counted.size();
        } else {
            // Moves at least one byte, or the loop would stand still at the first letter.
            at += std::max<size_t>(blanks.bytes, 1);
        }
    }
    return line;
}

std::string short_line(std::string_view text, size_t bytes) {
    // Collapsing first turns tabs and line ends into single blanks, where cut_printable would
    // escape them.
    return cut_printable(collapse_white_space(text), bytes);
}

std::string cut_printable(std::string_view text, size_t bytes, bool* was_cut) {
    std::string_view dots = std::string_view("...").substr(0, bytes);
    std::string out;
    size_t kept = 0;
    if (was_cut) *was_cut = false;
    for (size_t at = 0; at < text.size();) {
        DisplayCell cell(text, at);
        if (out.size() + cell.shown().size() > bytes) {
            if (was_cut) *was_cut = true;
            return out.substr(0, kept).append(dots);
        }
        out += cell.shown();
        at += cell.size;
        // Remembers the last end of a whole cell that leaves room for the dots, so no escape is
        // cut in two. For "abcdef" and 5 bytes that is 2; "abcde" still fits, the "f" doesn't, and
        // the result is "ab...".
        if (out.size() + dots.size() <= bytes) kept = out.size();
    }
    return out;
}

std::string capped_line(std::string_view line, size_t bytes) {
    // The limit counts bytes of the line as it came in; escapes and the dots can make the result
    // longer.
    std::string_view start = utf8_prefix(line, bytes);
    bool was_cut = start.size() < line.size();
    std::string shown = printable(without_return(start), Keep::lines_and_tabs);
    return was_cut ? shown + "..." : shown;
}

std::string escape_markup(std::string_view text) {
    std::string out;
    out.reserve(text.size() + text.size() / 16);
    for (size_t at = 0; at < text.size(); at++) {
        char c = text[at];
        std::string_view rest = text.substr(at, 3);
        if (c == '&') {
            out += "&amp;";
        } else if (c == '<') {
            out += "&lt;";
        } else if (c == '>') {
            out += "&gt;";
        } else if (c == '"') {
            // Where char is signed, the bytes of longer characters are negative; without the first
            // test they would pass for controls and be escaped one by one.
            out += "&quot;";
        } else if ((c >= 0 && c < 0x20) || c == 0x7f) {
            fmt::format_to(std::back_inserter(out), "&#x{:02x};", c);
        } else if (rest.starts_with("\u0085")) {
            out += "&#x85;";
            at += 1;
        } else if (rest == "\u2028" || rest == "\u2029") {
            out += rest == "\u2028" ? "&#x2028;" : "&#x2029;";
            at += 2;
        } else {
            out += c;
        }
    }
    return out;
}

std::string display_path(std::string_view path, std::string_view home) {
    // The home directory has to end where a path component does: with /home/al, the path
    // /home/alice stays whole and /home/al/x becomes ~/x.
    if (!home.empty() && path.starts_with(home) && (path.size() == home.size() || path[home.size()] == '/'))
        return "~" + printable(path.substr(home.size()));
    return printable(path);
}

}  // namespace zelk
