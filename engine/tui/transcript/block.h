#pragma once
#include <memory>
#include <variant>
#include <vector>

#include "engine/tui/activity/tool_card.h"
#include "engine/tui/render/markdown_reader.h"
#include "engine/tui/render/notice_rows.h"
#include "engine/tui/transcript/turn_summary.h"

namespace zelk::tui {

// One thing in the conversation, laid out on its own.
struct Block {
    using Content =
        std::variant<UserContent, MarkdownBlock, Notice, std::shared_ptr<ToolCard>, TurnSummaryLine>;
    Content content;
    bool continues{};                 // the answer that the block above began
    std::vector<PromptMark> marks{};  // of a prompt
    std::vector<Notice> asides{};     // above it, in the whole conversation only: model calls and others
    int64_t at_ms{};                  // when it came, by the wall clock; 0: nobody knows

    // For one width and theme:
    std::vector<Line> rows;
    bool laid_out{};
    uint64_t revision{};  // grows when it changes

    ToolCard* card() const {
        auto* card = std::get_if<std::shared_ptr<ToolCard>>(&content);
        return card ? card->get() : nullptr;
    }
    // A call that shares its rows with those around it.
    bool is_activity() const { return card() && card()->subject.kind != CallKind::question; }
    void lay_out(int columns, const Theme& theme, bool open);
};

// The line that closes a turn, from what its blocks say.
TurnSummaryLine summary_of(const std::vector<Block>& blocks, const TurnSummary& summary);

// Whether a blank row stands between the two.
bool apart(const Block& above, const Block& below);

}  // namespace zelk::tui
