#pragma once
#include <span>
#include <string>
#include <vector>

#include "engine/conversation/turn.h"
#include "engine/tui/activity/tool_card.h"

namespace zelk::tui {

// The quiet line that closes a turn: "3 files changed +12 -4 · ran 2 commands · 1m 4s (↑12k ↓3k)".
struct TurnSummaryLine {
    std::string work, time;  // without room for both, the time stands alone
};
TurnSummaryLine summarize_turn(std::span<const ToolCard* const> calls, const TurnSummary& summary);

void turn_summary_rows(const TurnSummaryLine& line, int columns, const Theme& theme, std::vector<Line>& rows);

}  // namespace zelk::tui
