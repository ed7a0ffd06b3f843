#pragma once
#include <string>
#include <vector>

#include "engine/conversation/turn.h"
#include "engine/tools/tool.h"
#include "engine/tui/transcript/block.h"

namespace zelk::tui {

// What a stored turn looked like when it was live.
void add_stored_turn(const HistoryEntry& entry, const std::vector<tools::Tool>* tools,
                     const std::string& workspace_root, std::vector<Block>& blocks);

int64_t begin_of(const Turn& turn);  // 0: it doesn't tell

}  // namespace zelk::tui
