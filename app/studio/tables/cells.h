#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// The cells of a row, whose text is that of a line in a file with delimiters.
namespace zelk::app {

// Goes from cell to cell; every row has at least one.
class CellWalk {
public:
    CellWalk(std::string_view row, char delimiter) : row_(row), delimiter_(delimiter) {}
    bool next();
    std::string_view raw() const { return raw_; }  // with its quotes
    bool is_open() const { return open_; }         // its quote never closes: it takes all that comes
    // Without them: a part of the row where that is possible, else it is written into `room`.
    std::string_view text(std::string& room) const { return plain_cell(raw_, room); }

    static std::string_view plain_cell(std::string_view raw, std::string& room);

private:
    std::string_view row_, raw_;
    size_t at_ = 0;
    char delimiter_;
    bool open_ = false;
};

// Empty where the row is shorter.
std::string_view raw_cell(std::string_view row, char delimiter, size_t column);
std::string cell_text(std::string_view row, char delimiter, size_t column);
size_t count_cells(std::string_view row, char delimiter);

// In quotes where it has to be.
void append_cell(std::string& row, std::string_view text, char delimiter);

inline bool is_formula(std::string_view text) { return text.size() > 1 && text[0] == '='; }

// What counts as a number in a cell: "12", " -3.5 ", "1e3", "+.5"; not "1,5", "12 kg" or "inf".
std::optional<double> read_cell_number(std::string_view text);
std::string format_number(double value);  // 0.1 + 0.2 reads 0.3

std::string column_label(size_t column);  // A, B, … Z, AA, …
// On one line, of at most 160 characters and a "…".
std::string clip_display_text(std::string_view text);

}  // namespace zelk::app
