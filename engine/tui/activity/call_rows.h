#pragma once
#include <span>
#include <vector>

#include "engine/tui/activity/file_names.h"
#include "engine/tui/activity/tool_card.h"

namespace zelk::tui {

struct Theme;

struct CallRowsLook {
    int columns{};
    bool collapsed{};  // the header alone
    const FileNames* names{};
};

// Calls that follow each other, as the conversation has them: one row for calls of one sort; else a header
// that counts them, and a row for each sort.
void call_rows(std::span<const ToolCard* const> cards, const CallRowsLook& look, const Theme& theme,
               std::vector<Line>& rows);

}  // namespace zelk::tui
