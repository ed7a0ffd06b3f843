#include "engine/tui/transcript/block.h"

#include "engine/tui/render/markdown_rows.h"

namespace zelk::tui {

void Block::lay_out(int columns, const Theme& theme, bool full, bool open) {
    rows.clear();
    laid_out = true;
    if (auto* prompt = std::get_if<UserContent>(&content)) prompt_rows(*prompt, columns, theme, rows);
    if (auto* text = std::get_if<MarkdownBlock>(&content)) markdown_rows(*text, columns, theme, open, rows);
    if (auto* notice = std::get_if<Notice>(&content)) notice_rows(*notice, columns, theme, full, rows);
    if (auto* card = std::get_if<std::shared_ptr<ToolCard>>(&content))
        tool_rows(**card, columns, theme, full, rows);
}

bool apart(const Block& above, const Block& below) {
    if (above.is_tool() && below.is_tool()) return false;
    if (!below.continues) return true;
    return std::get<MarkdownBlock>(below.content).gap;
}

}  // namespace zelk::tui
