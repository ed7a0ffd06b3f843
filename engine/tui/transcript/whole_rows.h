#pragma once
#include "engine/tui/transcript/block.h"

namespace zelk::tui {

// One thing in the conversation as the full view has it, with nothing folded: prompts and notices under a
// heading, calls with their arguments, all with their time. `before_ms`: when the thing before it was; on
// another day, the date stands there, too.
// Long ones come in pieces.
size_t whole_pieces(const Block& block);
void whole_rows(const Block& block, size_t piece, int64_t before_ms, int columns, const Theme& theme,
                std::vector<Line>& rows);

}  // namespace zelk::tui
