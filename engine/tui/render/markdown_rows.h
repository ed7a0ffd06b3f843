#pragma once
#include <vector>

#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/markdown_reader.h"

namespace zelk::tui {

// A part of an answer as rows. `open`: its text may go on.
void markdown_rows(const MarkdownBlock& block, int columns, const Theme& theme, bool open,
                   std::vector<Line>& rows);

// The rows of a code block that grows: `rows` has what the last call left there.
void growing_code_rows(const MarkdownBlock& block, int columns, const Theme& theme, CodeRows& code,
                       std::vector<Line>& rows);

}  // namespace zelk::tui
