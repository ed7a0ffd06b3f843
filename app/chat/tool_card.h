#pragma once
#include "app/chat/turn_groups.h"
#include "app/parts/main_window.h"
#include "app/state/changed_files.h"
#include "ui/element.h"

namespace zelk::app {

// One call: a line that sums it up, and, folded open, what it did.
ui::Element tool_card(MainWindow& window, Cx& cx, const ToolCallItem& call);

// A run of calls in one line: files read and searches made, or commands.
ui::Element tool_run(MainWindow& window, Cx& cx, const ThreadState& thread, const TranscriptGroup& group);

// "+12 -3": lines that came and went.
ui::Element line_counts(const LineTotals& lines, const ui::Theme& theme);

}  // namespace zelk::app
