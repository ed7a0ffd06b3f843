#pragma once
#include <memory>
#include <variant>
#include <vector>

#include "engine/tui/activity/tool_card.h"
#include "engine/tui/render/markdown_reader.h"
#include "engine/tui/render/notice_rows.h"

namespace zelk::tui {

// One thing in the conversation, laid out on its own.
struct Block {
    using Content = std::variant<UserContent, MarkdownBlock, Notice, std::shared_ptr<ToolCard>>;
    Content content;
    bool continues{};  // the answer that the block above began

    // For one width and theme:
    std::vector<Line> rows;
    bool laid_out{};

    bool is_tool() const { return std::holds_alternative<std::shared_ptr<ToolCard>>(content); }
    void lay_out(int columns, const Theme& theme, bool full, bool open);
};

// Whether a blank row stands between the two.
bool apart(const Block& above, const Block& below);

}  // namespace zelk::tui
