#pragma once
#include <span>
#include <vector>

#include "engine/tui/activity/tool_card.h"

namespace zelk::tui {

// Calls that one row tells of: reads of several files, the edits of one, commands that follow each other.
struct CallGroup {
    CallKind kind{};
    std::vector<const ToolCard*> calls;  // in their order
    int tries = 1;                       // that the last one took
    bool closed{};                       // takes no other call
};

// The groups of calls that follow each other, in the order in which they began. Failures that the model put
// right at once are left out.
std::vector<CallGroup> group_calls(std::span<const ToolCard* const> cards);

// How many of the cards, from the first on, stand under one header: a long row of calls gets several, so that
// what leaves the screen is final.
size_t calls_under_one_header(std::span<const ToolCard* const> cards);

}  // namespace zelk::tui
