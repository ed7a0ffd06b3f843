#pragma once
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/render/line.h"

namespace zelk::tui {

enum class Colours : uint8_t { none, indexed, exact };  // what the terminal shows
Colours colours_of_terminal();                          // as the environment tells

// Writes rows as a terminal wants them, and remembers what the terminal's pen is like, so that nothing is
// said twice.
class RowWriter {
public:
    RowWriter(std::string& out, int columns, Colours colours)
        : out_(out), columns_(columns), colours_(colours) {}

    // Changes a row of the screen into another: only the cells that differ.
    void change(int row, const Line& shown, const Line& wanted);
    // The whole row, from the cursor on.
    void write(const Line& line);
    void move(int column, int row) { out_ += way_to(column, row); }
    std::string way_to(int column, int row);
    // From now on the way begins at the cursor, which is in that row. It moves with its text when the size
    // changes: what a terminal reads only then still comes to its place.
    void begin_at_cursor(int row) { at_ = row; }
    int highest() const { return highest_; }  // of the rows on the way
    // Back to the plain pen, without a link.
    void plain();

private:
    struct Cell;
    std::vector<Cell> cells_of(const Line& line) const;
    std::vector<Cell> all_cells_of(const Line& line) const;
    void put(const Cell& cell);
    void set_link(std::string_view link);

    std::string& out_;
    int columns_;
    Colours colours_;
    Style pen_;
    std::string_view link_;
    std::optional<int> at_;
    int highest_ = std::numeric_limits<int>::max();
};

// After a terminal got narrower: whether it breaks rows that are too long now, and the
// rows that one takes then.
bool breaks_rows_anew();
int height_of(const Line& line, int columns);

}  // namespace zelk::tui
