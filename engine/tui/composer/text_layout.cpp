/*
 * Breaks a text into rows by its line breaks, its words and the screen's width. RowWriter lays out
 * one row from its start; TextLayout stores just the starts and works the cells out again when
 * they are asked for. update() takes the buffer's record of unchanged ends and replaces the starts
 * around the change. It has to run after a change and before the other methods, which pair the
 * stored starts with the buffer's present text.
 */
#include "engine/tui/composer/text_layout.h"

#include <algorithm>

#include "base/text/width.h"

namespace zelk::tui {
namespace {

struct RowWriter {
    std::string_view text;
    const std::vector<Placeholder>& labels;
    int columns, gutter;  // of the screen

    int room() const { return std::max(columns - gutter, 0); }

    bool is_gap(size_t at) const { return text[at] == ' ' || text[at] == '\t' || text[at] == '\n'; }

    // The columns of the word that starts there, or any number above the room.
    int word_width(size_t at, size_t end) const {
        int width = 0;
        while (at < end && !is_gap(at) && width <= room()) {
            WidthStep step = width_step(text, at);
            width += step.columns;
            at += step.size;
        }
        return width;
    }

    // Lays out one row; returns where the next one starts, npos after the last.
    size_t row(size_t at, std::vector<TextCell>* cells) const {
        auto label = std::ranges::lower_bound(labels, at, {}, &Placeholder::start);
        int column = 0;
        bool word_start = true;
        while (true) {
            if (at >= text.size()) return std::string_view::npos;
            // A text that ends in a line break gets an empty last row: in "ab\n" the next start is
            // 3, and the row from there returns npos.
            if (text[at] == '\n') return at + 1;
            TextCell cell{at, at, column, 0, nullptr};
            bool space = false, character = false;
            if (label != labels.end() && label->start == at) {
                cell.label = &*label;
                cell.end = label->end;
                cell.width = static_cast<int>(shown_label(text, *label).size());
                ++label;
            } else if (text[at] == '\t') {
                cell.end = at + 1;
                int from = column + gutter;
                // Tab stops count from the screen's edge, and the last column stays free: with a
                // gutter of 2 and column 3, from is 5 and the tab is 3 wide.
                cell.width = std::max(std::min((from / 8 + 1) * 8, columns - 1) - from, 0);
            } else {
                WidthStep step = width_step(text, at);
                cell.end = at + step.size;
                cell.width = step.columns;
                space = text[at] == ' ';
                character = true;
            }
            // Blanks may hang over the edge. At column 0 anything is taken, or a row too narrow
            // for it would return its own start and the layout wouldn't end.
            bool fits =
                space || cell.width == 0 || column == 0 || columns <= 2 || column + cell.width <= room();
            // A word that doesn't fit moves down whole, unless it is wider than a full row: with
            // room for 10 and column 7, one of 5 columns moves, while one of 12 starts here and is
            // broken at the edge.
            if (fits && character && !space && word_start && column > 0 && column < room()) {
                int width = word_width(at, label == labels.end() ? text.size() : label->start);
                fits = width <= room() - column || width > room();
            }
            if (!fits) return at;
            if (cells) cells->push_back(cell);
            column += cell.width;
            word_start = !character || space;
            at = cell.end;
        }
    }
};

}  // namespace

std::string shown_label(std::string_view text, const Placeholder& placeholder) {
    std::string label(text.substr(placeholder.start, placeholder.end - placeholder.start));
    if (placeholder.image) std::erase(label, '#');
    return label;
}

void TextLayout::update(TextBuffer& buffer, int columns, int gutter) {
    TextBuffer::Unchanged unchanged = buffer.take_unchanged();
    const std::string& text = buffer.text();
    if (columns != columns_ || gutter != gutter_) unchanged = {};
    columns_ = columns;
    gutter_ = gutter;
    if (unchanged.front == text.size() && size_ == text.size()) return;

    // A change can pull a word back to the row before. Rows know nothing of those above them: from the first
    // one after the change that starts where it did, all is as it was.
    size_t first = row_of(std::min(unchanged.front, size_));
    first -= std::min<size_t>(first, 2);
    // In old positions: the first row start that lies in the unchanged tail.
    size_t old = std::ranges::lower_bound(starts_, size_ - std::min(unchanged.back, size_)) - starts_.begin();
    old = std::max(old, first + 1);
    size_t moved = text.size() - size_;  // wraps around when the text got shorter, and back below
    std::vector<uint32_t> fresh;
    RowWriter writer{text, buffer.placeholders(), columns, gutter};
    // Take starts {0, 8, 20} in 30 bytes, and 3 more typed at 9: rows are laid out from 0, 8 is
    // fresh, and if the next start is 23, which is 20 + 3, the rest is kept and moved.
    for (size_t at = starts_[first];;) {
        at = writer.row(at, nullptr);
        if (at == std::string_view::npos) {
            old = starts_.size();
            break;
        }
        while (old < starts_.size() && starts_[old] + moved < at) old++;
        if (old < starts_.size() && starts_[old] + moved == at) break;
        fresh.push_back(static_cast<uint32_t>(at));
    }
    for (size_t i = old; i < starts_.size(); i++) starts_[i] += static_cast<uint32_t>(moved);
    auto begin = starts_.begin() + static_cast<ptrdiff_t>(first + 1);
    auto end = starts_.begin() + static_cast<ptrdiff_t>(old);
    size_t shared = std::min<size_t>(end - begin, fresh.size());
    auto rest = std::copy_n(fresh.begin(), shared, begin);
    if (rest != end)
        starts_.erase(rest, end);
    else
        starts_.insert(rest, fresh.begin() + static_cast<ptrdiff_t>(shared), fresh.end());
    size_ = text.size();
}

size_t TextLayout::row_of(size_t position) const {
    // The first start is 0, so there is a row at or before any position; a position at a row's
    // start belongs to that row.
    return std::ranges::upper_bound(starts_, position) - starts_.begin() - 1;
}

std::vector<TextCell> TextLayout::cells(const TextBuffer& buffer, size_t row) const {
    std::vector<TextCell> cells;
    RowWriter{buffer.text(), buffer.placeholders(), columns_, gutter_}.row(starts_[row], &cells);
    return cells;
}

int TextLayout::column_of(const TextBuffer& buffer, size_t position) const {
    int column = 0;
    for (const TextCell& cell : cells(buffer, row_of(position))) {
        if (cell.start >= position) break;
        column = cell.column + cell.width;
    }
    return column;
}

size_t TextLayout::position_at(const TextBuffer& buffer, size_t row, int column) const {
    std::vector<TextCell> cells = this->cells(buffer, row);
    size_t position = starts_[row];
    for (const TextCell& cell : cells) {
        if (cell.column > column) return position;
        // A cell without width is passed over, so the position stays at the one before it.
        if (cell.width || cell.label) position = cell.start;
    }
    if (cells.empty()) return position;
    // After the last one, unless the row goes on below: there that place is the next row's start.
    const TextCell& last = cells.back();
    // A line break between the rows takes a byte of its own, so the two differ then.
    bool wrapped = row + 1 < starts_.size() && starts_[row + 1] == last.end;
    return !wrapped && last.column + last.width <= column ? last.end : position;
}

}  // namespace zelk::tui
