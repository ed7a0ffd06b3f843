/*
 * Splits, reads and writes the cells of one delimited row, and turns cell text into numbers and
 * labels. CellWalk finds the end of one cell after the other and yields it raw; plain_cell takes
 * the quotes off, and append_cell puts them on where they are needed. The views returned point
 * into the row or into the caller's `room`, so they last only as long as that stays unchanged.
 */
#include "app/studio/tables/cells.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "base/text/ascii.h"
#include "base/text/characters.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kClippedCharacters = 160;

size_t count_bytes(std::string_view text, char wanted) {
    constexpr uint64_t kLow = 0x7f7f7f7f7f7f7f7f;
    const uint64_t pattern = static_cast<unsigned char>(wanted) * 0x0101010101010101u;
    size_t count = 0;
    while (text.size() >= 8) {
        uint64_t eight;
        std::memcpy(&eight, text.data(), 8);
        eight ^= pattern;
        // After the XOR a wanted byte is zero. Adding 0x7f to the low seven bits sets the top bit
        // of any other byte and never carries into the next, so the inversion leaves one bit for
        // each match.
        count += static_cast<size_t>(std::popcount(~(((eight & kLow) + kLow) | eight | kLow)));
        text.remove_prefix(8);
    }
    return count + static_cast<size_t>(std::ranges::count(text, wanted));
}

}  // namespace

bool CellWalk::next() {
    // A place one past the end means done, the end itself is still an empty cell: "a," has two
    // cells and an empty row has one.
    if (at_ > row_.size()) return false;
    size_t from = at_;
    // A quote counts only as the first character of a cell. In `"a,b"c,d` the search for the
    // delimiter starts at the closing quote, so the first cell is `"a,b"c`.
    if (from < row_.size() && row_[from] == '"') {
        // Two quotes side by side are one of the text; what follows the last one belongs to the cell.
        for (++from;; from += 2) {
            from = row_.find('"', from);
            if (from == std::string_view::npos) from = row_.size(), open_ = true;
            if (from + 1 >= row_.size() || row_[from + 1] != '"') break;
        }
    }
    const size_t end = std::min(row_.find(delimiter_, from), row_.size());
    raw_ = row_.substr(at_, end - at_);
    at_ = end + 1;
    return true;
}

std::string_view CellWalk::plain_cell(std::string_view raw, std::string& room) {
    if (!raw.starts_with('"')) return raw;
    raw.remove_prefix(1);
    const size_t quote = raw.find('"');
    // One pair of quotes around the cell, or one that never closes, needs no copy. Only doubled
    // quotes or text after the closing one go through `room`: `"a""b"` becomes `a"b`.
    if (quote == std::string_view::npos || quote + 1 == raw.size()) return raw.substr(0, quote);
    room.clear();
    while (!raw.empty()) {
        const size_t end = std::min(raw.find('"'), raw.size());
        room += raw.substr(0, end);
        raw.remove_prefix(std::min(end + 1, raw.size()));
        if (!raw.starts_with('"')) break;
        room += '"';
        raw.remove_prefix(1);
    }
    return room += raw;
}

std::string_view raw_cell(std::string_view row, char delimiter, size_t column) {
    CellWalk cells(row, delimiter);
    while (cells.next())
        if (column-- == 0) return cells.raw();
    return {};
}

std::string cell_text(std::string_view row, char delimiter, size_t column) {
    std::string room;
    return std::string(CellWalk::plain_cell(raw_cell(row, delimiter, column), room));
}

size_t count_cells(std::string_view row, char delimiter) {
    // Without quotes each delimiter ends a cell, so counting bytes is enough; a quoted cell may
    // hold delimiters and needs the walk.
    if (!row.contains('"')) return count_bytes(row, delimiter) + 1;
    size_t count = 0;
    for (CellWalk cells(row, delimiter); cells.next();) ++count;
    return count;
}

void append_cell(std::string& row, std::string_view text, char delimiter) {
    const char special[] = {delimiter, '\n', '\r', '"'};
    if (text.find_first_of({special, sizeof special}) == std::string_view::npos) {
        row += text;
        return;
    }
    row += '"';
    // The reverse of plain_cell: `say "hi"` is written as `"say ""hi"""`. The delimiter between
    // cells is the caller's to add.
    for (const char c : text) row.append(c == '"' ? 2 : 1, c);
    row += '"';
}

std::optional<double> read_cell_number(std::string_view text) {
    auto at_edge = [](char c) { return is_digit(static_cast<unsigned char>(c)) || c == '.' || c == '-'; };
    if (text.empty()) return std::nullopt;
    if (!at_edge(text.front()) || !at_edge(text.back())) text = trim_white_space(text);
    bool digit = false;
    for (const char c : text) {
        // Letters other than the exponent's stop here, or from_chars would take "inf" and "nan"
        // for numbers.
        if (is_digit(static_cast<unsigned char>(c)))
            digit = true;
        else if (c != '+' && c != '-' && c != '.' && c != 'E' && c != 'e')
            return std::nullopt;
    }
    if (!digit) return std::nullopt;
    const bool negative = text[0] == '-';
    if (negative || text[0] == '+') text.remove_prefix(1);
    // from_chars knows no leading plus, so the sign is taken off before; a second one, as in
    // "+-5", would otherwise pass as its minus.
    if (text[0] == '-') return std::nullopt;
    double value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (end != text.data() + text.size()) return std::nullopt;
    if (error == std::errc::result_out_of_range) {
        const size_t exponent = text.find_first_of("eE");
        // from_chars leaves `value` alone when out of range, so the text has to tell which way:
        // "1e-400" becomes 0, "1e400" infinity.
        const bool tiny =
            exponent == std::string_view::npos ? text[0] == '0' || text[0] == '.' : text[exponent + 1] == '-';
        value = tiny ? 0 : INFINITY;
    } else if (error != std::errc()) {
        return std::nullopt;
    }
    return negative ? -value : value;
}

std::string format_number(double value) {
    // Negative zero ends here too and loses its sign.
    if (value == 0) return "0";
    if (std::isnan(value)) return "NaN";
    const double size = std::abs(value);
    std::string text;
    // From 1e-9 on, ten decimals still hold a digit other than zero. Outside these bounds 1e20 is
    // written as "1e20".
    if (size >= 1e15 || size < 1e-9) {
        char room[32];
        auto [end, error] = std::to_chars(room, room + sizeof room, value, std::chars_format::scientific);
        text.assign(room, end);
        std::erase(text, '+');
        return text;
    }
    text = fmt::format("{:.10f}", value);
    // The point stops the erasing, so 100 goes from "100.0000000000" to "100." and keeps its own
    // zeros.
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    return text;
}

std::string column_label(size_t column) {
    std::string label;
    // There is no digit for zero, hence the minus one: 26 gives A, then 26 / 26 - 1 = 0 gives
    // another A, so "AA".
    for (;; column = column / 26 - 1) {
        label.insert(label.begin(), static_cast<char>('A' + column % 26));
        if (column < 26) return label;
    }
}

std::string clip_display_text(std::string_view text) {
    std::string shown;
    const std::string_view first = first_characters(text, kClippedCharacters);
    for (size_t at = 0; at < first.size();) {
        const Utf8Step step = utf8_step(first, at);
        const char32_t c = step.character;
        // Tabs and line breaks are among these; each becomes a space of its own.
        if (c < 0x20 || (c >= 0x7f && c <= 0x9f))
            shown += ' ';
        else
            shown += first.substr(at, step.size);
        at += step.size;
    }
    return first.size() < text.size() ? shown + "…" : shown;
}

}  // namespace zelk::app
