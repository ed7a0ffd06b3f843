/*
 * Edits and draws a text with a cursor. Keys become motions on the buffer, which either move the
 * cursor or erase what the motion covers; typing and pasting can't take the text beyond kLimit.
 * Rows are broken by row_ranges() both for drawing and for moving up and down, so the caller must
 * give rows() and move_rows() the same width. append_row() draws a single row instead, scrolled to
 * the cursor.
 */
#include "engine/tui/cards/text_field.h"

#include <algorithm>
#include <utility>

#include "base/text/display.h"
#include "base/text/width.h"
#include "engine/tui/composer/motion.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

Style inverse(Style style) {
    style.inverse = true;
    return style;
}

// Where the rows of a text begin that is broken anywhere: at the first character that doesn't fit.
std::vector<TextRange> row_ranges(std::string_view text, int columns) {
    // An empty text still has one row, for the cursor. A line break belongs to no row: "ab\nc"
    // gives 0 to 2 and 3 to 4.
    std::vector<TextRange> rows(1);
    int used = 0;
    for (size_t at = 0; at < text.size();) {
        if (text[at] == '\n') {
            rows.back().end = at++;
            rows.push_back({at, at});
            used = 0;
            continue;
        }
        const WidthStep step = width_step(text, at);
        // A character wider than the whole row still gets one, as a row breaks only when something
        // is in it already.
        if (used > 0 && used + step.columns > columns) {
            rows.push_back({at, at});
            used = 0;
        }
        used += step.columns;
        rows.back().end = at += step.size;
    }
    return rows;
}

// Where a row ends without a line break, the position between belongs to the later row: "abcde" in
// 4 columns has position 4 in row 1.
size_t row_of(const std::vector<TextRange>& rows, size_t position) {
    size_t row = 0;
    while (row + 1 < rows.size() && rows[row + 1].start <= position) ++row;
    return row;
}

// The text of a row with the cursor on one of its characters, or behind them.
void append_with_cursor(Line& line, std::string_view text, size_t cursor, const Style& style) {
    cursor = std::min(cursor, text.size());
    append(line, printable(text.substr(0, cursor), Keep::prose), style);
    // Behind the last character size is 0, and an inverse blank stands for the cursor.
    const size_t size = cursor < text.size() ? width_step(text, cursor).size : 0;
    append(line, size ? printable(text.substr(cursor, size), Keep::prose) : " ", inverse(style));
    append(line, printable(text.substr(cursor + size), Keep::prose), style);
}

}  // namespace

TextField::Taken TextField::key(const Key& key) {
    using Kind = Key::Kind;
    auto move = [&](Motion motion) {
        buffer_.move(moved(buffer_, motion));
        return Taken::yes;
    };
    auto erase = [&](Motion motion) {
        if (TextRange range = doomed(buffer_, motion); !range.empty()) {
            buffer_.erase(range);
            refused_ = false;
        }
        return Taken::yes;
    };
    const bool word = key.alt || key.ctrl;
    switch (key.kind) {
        case Kind::text:
        case Kind::paste: {
            // A paste that would pass the limit, counted in bytes, isn't cut to fit but left out.
            // The first refusal gives full and later ones yes, until something is inserted or
            // erased, so a held key is reported once.
            if (text().size() + key.text.size() > kLimit || !buffer_.insert(key.text))
                return std::exchange(refused_, true) ? Taken::yes : Taken::full;
            refused_ = false;
            return Taken::yes;
        }
        case Kind::backspace: return erase(word ? Motion::word_left : Motion::left);
        case Kind::delete_: return erase(word ? Motion::word_right : Motion::right);
        case Kind::left: return move(word ? Motion::word_left : Motion::left);
        case Kind::right: return move(word ? Motion::word_right : Motion::right);
        case Kind::home: return move(Motion::line_start);
        case Kind::end: return move(Motion::line_end);
        case Kind::control:
            switch (key.character) {
                case 'a': return move(Motion::line_start);
                case 'b': return move(Motion::left);
                case 'd': return erase(Motion::right);
                case 'e': return move(Motion::line_end);
                case 'f': return move(Motion::right);
                case 'k': return erase(Motion::line_end);
                case 'u': return erase(Motion::line_start);
                case 'w': return erase(Motion::unix_word_left);
                default: return Taken::no;
            }
        case Kind::alt:
            switch (key.character) {
                case 'b': return move(Motion::word_left);
                case 'd': return erase(Motion::word_right);
                case 'f': return move(Motion::word_right);
                default: return Taken::no;
            }
        default: return Taken::no;
    }
}

bool TextField::move_rows(int rows, int columns) {
    const std::vector<TextRange> all = row_ranges(text(), std::max(columns, 1));
    const size_t row = row_of(all, buffer_.cursor());
    // At the first or last row nothing moves, and false lets the caller use the key otherwise.
    // Only the sign of rows counts: one call moves by one row.
    if (rows < 0 ? row == 0 : row + 1 == all.size()) return false;
    const TextRange from = all[row], to = all[rows < 0 ? row - 1 : row + 1];
    const std::string_view before =
        std::string_view(text()).substr(from.start, buffer_.cursor() - from.start);
    const std::string_view target = std::string_view(text()).substr(to.start, to.size());
    // Keeps the column on screen, not the byte offset, and stops at the end of a shorter row. The
    // column isn't remembered: from 4 through a row of two characters it goes on at 2.
    buffer_.move(to.start + fit_columns(target, display_width(before)).size());
    return true;
}

void TextField::append_row(Line& line, int columns, const Style& style) const {
    const std::string_view text = buffer_.text();
    size_t start = 0;
    // Drops characters from the front until the part before the cursor leaves a column for it:
    // "abcdefg" in 5 columns with the cursor at the end begins at "d".
    while (start < buffer_.cursor() &&
           display_width(text.substr(start, buffer_.cursor() - start)) >= std::max(columns, 1))
        start += width_step(text, start).size;
    const std::string_view shown = fit_columns(text.substr(start), std::max(columns, 1));
    append_with_cursor(line, shown, buffer_.cursor() - start, style);
}

std::vector<Line> TextField::rows(int columns, const Style& style) const {
    columns = std::max(columns, 1);
    std::vector<TextRange> all = row_ranges(text(), columns);
    const std::string_view last = std::string_view(text()).substr(all.back().start);
    // A full last row has no column left for a cursor at the end, so an empty row follows for it:
    // "abcd" in 4 columns gives two rows.
    if (buffer_.cursor() == text().size() && display_width(last) >= columns)
        all.push_back({text().size(), text().size()});
    const size_t cursor_row = row_of(all, buffer_.cursor());
    std::vector<Line> rows(all.size());
    for (size_t i = 0; i < all.size(); ++i) {
        const std::string_view row = std::string_view(text()).substr(all[i].start, all[i].size());
        if (i == cursor_row)
            append_with_cursor(rows[i], row, buffer_.cursor() - all[i].start, style);
        else
            append(rows[i], printable(row, Keep::prose), style);
    }
    return rows;
}

void append_placeholder(Line& line, std::string_view text, const Style& style) {
    const size_t first = width_step(text, 0).size;
    append(line, text.substr(0, first), inverse(style));
    append(line, text.substr(first), style);
}

}  // namespace zelk::tui
