#pragma once
#include <string_view>
#include <vector>

#include "engine/tui/render/line.h"

namespace zelk::tui {

// How a text lies in rows.
struct Wrapping {
    int columns{};     // of a whole row
    Line first, rest;  // what stands before the text in its first row, and in the others
    bool open{};       // the text may go on: its last row stays as it is
};
// Rows end at line feeds, else at blanks, else inside of words. Tabs become blanks.
void wrap(const Line& text, const Wrapping& how, std::vector<Line>& rows);

// Puts the blanks before the text of all rows from there on.
void indent_rows(std::vector<Line>& rows, size_t from, std::string_view blanks);

int line_width(const Line& line);
// The line in at most `columns` columns, with "…" where it was cut.
Line fit_line(Line line, int columns);
// The same, cut behind a word that doesn't leave the reader hanging.
Line shorten_line(Line line, int columns);
void append(Line& line, std::string_view text, const Style& style, std::string_view link = {});

// The look of `inner` within text that looks like `outer`.
Style over(const Style& outer, const Style& inner);

}  // namespace zelk::tui
