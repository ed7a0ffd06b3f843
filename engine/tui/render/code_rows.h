#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/text/code_language.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// The code in its language's colours, with its line feeds; without a language as it is. Safe to print.
Line coloured_code(std::string_view code, const CodeLanguage* language, const Theme& theme,
                   const Style& plain);

// A code block between two rules, the upper one with the language that the fence named. Without one, the code
// may give its language away. While a block grows, the rows of its finished lines are kept.
class CodeRows {
public:
    // `rows` is what the last call left there, empty at first. Each starts with `margin` blanks.
    void lay_out(std::string_view code, std::string_view language, int margin, int columns,
                 const Theme& theme, std::vector<Line>& rows);

private:
    std::string finished_;  // lines that no further text changes
    size_t finished_rows_ = 0;
    int widest_ = 0, columns_ = 0;
    const CodeLanguage* language_ = nullptr;
};

// One line of code: cut where the row ends, the others below its indentation.
void wrap_code_line(const Line& line, int columns, std::vector<Line>& rows);

std::vector<Line> split_rows(const Line& text);  // at its line feeds

// The look of what only frames: where the theme has none, dim.
Style quiet(const Style& style);

}  // namespace zelk::tui
