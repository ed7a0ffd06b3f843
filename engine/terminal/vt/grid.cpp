/*
 * Holds the cells of a screen in one block and edits them by rows. Shown row r lies in the ring's
 * row (r + first_) % rows_, so a scroll of the whole screen only changes first_ and clears the
 * rows that come free. For each of the ring's rows used_ bounds the cells that may differ from a
 * new one, which lets clear stop early. Handing out cells to change therefore has to raise that
 * bound first.
 */
#include "engine/terminal/vt/grid.h"

#include <algorithm>

namespace zelk::terminal {

VtGrid::VtGrid(int columns, int rows)
    : columns_(columns), rows_(rows), cells_(static_cast<size_t>(columns) * rows), used_(rows) {}

std::span<VtCell> VtGrid::part(int row, int column, int count) {
    int& used = used_[(row + first_) % rows_];
    used = std::max(used, column + count);
    return std::span(cells_).subspan(start_of(row) + column, count);
}

std::vector<VtCell>& VtGrid::cells() {
    // The caller may change any cell, so no row may count as short any more. The order is the
    // ring's, not the one shown.
    std::ranges::fill(used_, columns_);
    return cells_;
}

// Most lines are short, and output scrolls them away by the million.
void VtGrid::clear(int row, const VtCell& blank) {
    int& used = used_[(row + first_) % rows_];
    const bool is_new = blank == VtCell();
    // Behind used the cells are new already, so a new blank needs only the front written. Another
    // blank has to fill the whole row.
    std::ranges::fill_n(cells_.begin() + static_cast<ptrdiff_t>(start_of(row)), is_new ? used : columns_,
                        blank);
    used = is_new ? 0 : columns_;
}

void VtGrid::scroll_up(int top, int end, int count, const VtCell& blank) {
    count = std::min(count, end - top);
    if (top == 0 && end == rows_) {
        // With 24 rows, first_ 0 and count 1, the bottom row 23 becomes the ring's row 0, the old
        // top, which is then cleared.
        first_ = (first_ + count) % rows_;
    } else {
        // From the top down, so that a row is copied before it is written over; scroll_down goes
        // the other way for the same reason.
        for (int at = top; at + count < end; ++at) std::ranges::copy(row(at + count), row(at).begin());
    }
    for (int at = end - count; at < end; ++at) clear(at, blank);
}

void VtGrid::scroll_down(int top, int end, int count, const VtCell& blank) {
    count = std::min(count, end - top);
    for (int at = end - 1; at - count >= top; --at) std::ranges::copy(row(at - count), row(at).begin());
    for (int at = top; at < top + count; ++at) clear(at, blank);
}

void VtGrid::erase(int at, int from, int to, const VtCell& blank) {
    auto cells = row(at);
    if (from >= to) return;
    // When the range cuts a wide character, its other half goes too: with one in columns 4 and 5,
    // erasing from 5 begins at 4.
    if (from > 0 && cells[from].width == 0) --from;
    if (to < columns_ && cells[to].width == 0) ++to;
    std::ranges::fill(cells.subspan(from, to - from), blank);
}

void VtGrid::insert(int at, int column, int count, const VtCell& blank) {
    auto cells = row(at).subspan(column);
    count = std::min<int>(count, cells.size());
    std::shift_right(cells.begin(), cells.end(), count);
    std::ranges::fill(cells.first(count), blank);
    // The shift can split a wide character at the column or push its second half off the row.
    repair(at, blank);
}

void VtGrid::remove(int at, int column, int count, const VtCell& blank) {
    auto cells = row(at).subspan(column);
    count = std::min<int>(count, cells.size());
    std::shift_left(cells.begin(), cells.end(), count);
    std::ranges::fill(cells.last(count), blank);
    repair(at, blank);
}

void VtGrid::release(int at, int column, const VtCell& blank) {
    auto cells = row(at);
    if (cells[column].width == 1) return;
    // From either half this finds the first column of the pair.
    int first = cells[column].width == 2 ? column : column - 1;
    for (int i = std::max(first, 0); i < std::min(first + 2, columns_); ++i) cells[i] = blank;
}

void VtGrid::repair(int at, const VtCell& blank) {
    auto cells = row(at);
    for (int i = 0; i < columns_; ++i) {
        // A whole pair is stepped over; a half without its partner becomes blank.
        if (cells[i].width == 2 && i + 1 < columns_ && cells[i + 1].width == 0)
            ++i;
        else if (cells[i].width != 1)
            cells[i] = blank;
    }
}

void VtGrid::resize(int columns, int rows) {
    VtGrid next(columns, rows);
    for (int at = 0; at < std::min(rows, rows_); ++at) {
        std::ranges::copy(row(at).first(std::min(columns, columns_)), next.row(at).begin());
        next.repair(at, {});
    }
    *this = std::move(next);
}

}  // namespace zelk::terminal
