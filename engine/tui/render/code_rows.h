#pragma once
#include <string_view>
#include <vector>

#include "base/text/code_language.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// The code in its language's colours, with its line feeds; without a language as it is. Safe to print.
Line coloured_code(std::string_view code, const CodeLanguage* language, const Theme& theme,
                   const Style& plain = {});

// A code block between two rules, the upper one with the language that the fence named. Without one, the code
// may give its language away.
void code_rows(std::string_view code, std::string_view language, int columns, const Theme& theme,
               std::vector<Line>& rows);

// One line of code: cut where the row ends, the others below its indentation.
void wrap_code_line(const Line& line, int columns, std::vector<Line>& rows);

std::vector<Line> split_rows(const Line& text);  // at its line feeds

// The look of what only frames: where the theme has none, dim.
Style quiet(const Style& style);

}  // namespace zelk::tui
