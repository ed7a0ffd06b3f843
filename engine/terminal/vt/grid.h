#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "engine/terminal/style.h"

namespace zelk::terminal {

struct VtCell {
    char32_t character = U' ';  // 0 in the second column of a wide character
    uint32_t marks{}, link{};   // numbers of texts that the screen keeps; 0: none
    Style style;
    uint8_t width = 1;  // 2 in the first column of a wide character, 0 in its second
    bool operator==(const VtCell&) const = default;
};

// The cells of a screen. Rows form a ring, so that the usual scrolling moves none of them. Rows and columns
// count from 0, ranges end before their second number, and no operation leaves half a wide character.
class VtGrid {
public:
    VtGrid(int columns, int rows);
    int columns() const { return columns_; }
    int rows() const { return rows_; }
    std::span<VtCell> row(int row) { return part(row, 0, columns_); }
    std::span<const VtCell> row(int row) const { return std::span(cells_).subspan(start_of(row), columns_); }
    std::span<VtCell> part(int row, int column, int count);  // for who changes no others

    void scroll_up(int top, int end, int count, const VtCell& blank);
    void scroll_down(int top, int end, int count, const VtCell& blank);
    void erase(int row, int from, int to, const VtCell& blank);
    void insert(int row, int column, int count, const VtCell& blank);
    void remove(int row, int column, int count, const VtCell& blank);
    // Before that cell is written over.
    void release(int row, int column, const VtCell& blank);
    // Keeps what is at the top left; nothing flows.
    void resize(int columns, int rows);

    std::vector<VtCell>& cells();
    void turn(int first) { first_ = first; }  // the row that is shown at the top

private:
    size_t start_of(int row) const { return static_cast<size_t>((row + first_) % rows_) * columns_; }
    void clear(int row, const VtCell& blank);
    void repair(int row, const VtCell& blank);
    int columns_, rows_, first_ = 0;  // the ring's row that is shown at the top
    std::vector<VtCell> cells_;
    std::vector<int> used_;  // of each of the ring's rows: those behind it are as a new grid has them
};

}  // namespace zelk::terminal
