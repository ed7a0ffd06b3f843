#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/agent/events.h"
#include "engine/tui/activity/command_text.h"

namespace zelk::tui {

struct Theme;

// The file that a call is about, by its name. A click opens it.
struct CardFile {
    std::string name, link, lines;  // lines: " L10-40", of those that were read
};

// One call of a tool, from its announcement to its result.
struct ToolCard {
    using Stage = agent::ToolActivity::Stage;
    Stage stage{};
    ToolCall call;
    std::string title;  // "Reading src/main.c", "Ran make test"
    std::string text;   // in place of the verb: "Denied", "Cancelled"
    std::shared_ptr<const ToolResult> result;
    CommandText output;
    std::optional<CardFile> file;
    bool asks_back{};  // the person stopped it: what should be done instead?

    bool ended() const { return stage >= Stage::completed; }
    void take(const agent::ToolActivity& activity, const std::string& workspace_root);
};

// One line for the call, below it what it changed or printed. Folded, a few rows of that; in full, all.
void tool_rows(const ToolCard& card, int columns, const Theme& theme, bool full, std::vector<Line>& rows);

// Reads that follow each other go on one row: the newest files stand last, and stay when room is short.
bool is_read(const ToolCard& card);
void read_rows(std::span<const ToolCard* const> cards, int columns, const Theme& theme,
               std::vector<Line>& rows);

// The card of a call from a stored turn.
ToolCard stored_card(const ToolCall& call, std::shared_ptr<const ToolResult> result, std::string title,
                     const std::string& workspace_root);

}  // namespace zelk::tui
