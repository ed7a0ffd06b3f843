/*
 * Lays blocks out as rows, collects a turn's calls for its closing line, and says where blank rows
 * go.
 */
#include "engine/tui/transcript/block.h"

#include "engine/tui/activity/call_rows.h"
#include "engine/tui/render/markdown_rows.h"

namespace zelk::tui {

void Block::lay_out(int columns, const Theme& theme, bool open) {
    rows.clear();
    laid_out = true;
    // content holds one kind at a time, so at most one of these branches adds rows.
    if (auto* prompt = std::get_if<UserContent>(&content)) prompt_rows(*prompt, marks, columns, theme, rows);
    if (auto* text = std::get_if<MarkdownBlock>(&content)) markdown_rows(*text, columns, theme, open, rows);
    if (auto* notice = std::get_if<Notice>(&content)) notice_rows(*notice, columns, theme, rows);
    if (auto* summary = std::get_if<TurnSummaryLine>(&content))
        turn_summary_rows(*summary, columns, theme, rows);
    if (const ToolCard* call = card(); call && !answer_rows(*call, columns, theme, rows))
        call_rows({&call, 1}, {.columns = columns}, theme, rows);
}

TurnSummaryLine summary_of(const std::vector<Block>& blocks, const TurnSummary& summary) {
    std::vector<const ToolCard*> calls;
    // Backwards until the prompt that began the turn, so the newest call comes first.
    for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
        if (std::holds_alternative<UserContent>(block->content)) break;
        if (const ToolCard* call = block->card()) calls.push_back(call);
    }
    return summarize_turn(calls, summary);
}

bool apart(const Block& above, const Block& below) {
    // Behind an answer, std::get throws unless below is a MarkdownBlock too, so only such a block
    // may have continues set.
    return !below.continues || !std::holds_alternative<MarkdownBlock>(above.content) ||
           std::get<MarkdownBlock>(below.content).gap;
}

}  // namespace zelk::tui
