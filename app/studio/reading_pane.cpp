/*
 * Turns Markdown text into blocks, finds which of them differ from those on show, and draws the
 * pane from the result. read_changed only compares and returns; take_changed then writes the
 * result into the pane, and reading_pane draws what the pane holds, row i being block i. The
 * places in a ChangedBlocks count from the blocks that were given as `before`, so the pane must
 * still hold those when it takes them.
 */
#include "app/studio/reading_pane.h"

#include <algorithm>

#include "app/chat/rows.h"
#include "base/files/path.h"
#include "base/text/ascii.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"

namespace zelk::app {
namespace {

// As links within a document name a heading: "What's new?" is "#whats-new".
std::string anchor_of(std::string_view heading) {
    // Punctuation is dropped, while bytes from 0x80 on are kept, so letters beyond ASCII stay
    // whole.
    std::string anchor = "#";
    for (const char c : lower_letters(heading))
        if (c == ' ')
            anchor += '-';
        else if (c == '-' || c == '_' || is_letter_or_digit(c) || static_cast<unsigned char>(c) >= 0x80)
            anchor += c;
    return anchor;
}

// Between two pieces of one block, as between its own parts.
float gap_within(const MarkdownBlock& block) {
    switch (block.kind) {
        case MarkdownBlock::table: return 1;
        case MarkdownBlock::quote: return 8;
        default: return block.children.empty() ? 0 : 4;
    }
}

// Of several headings with the same anchor the first is shown; a link that no heading matches does
// nothing.
void show_heading(const ReadingPane::Blocks& blocks, ui::Rows rows, std::string_view link) {
    const auto heading = std::ranges::find_if(*blocks, [&](const PageBlock& each) {
        return each.block.kind == MarkdownBlock::heading && anchor_of(each.block.words.text) == link;
    });
    if (heading == blocks->end()) return;
    rows.show_at(static_cast<size_t>(heading - blocks->begin()), 0);
    ui::redraw();
}

}  // namespace

ChangedBlocks read_changed(const ReadingPane::Blocks& before, std::string_view text) {
    ChangedBlocks changed{std::make_shared<const std::vector<PageBlock>>(page_blocks(read_markdown(text)))};
    const std::vector<PageBlock>&old_blocks = *before, &blocks = *changed.blocks;
    const size_t most = std::min(old_blocks.size(), blocks.size());
    while (changed.from < most && old_blocks[changed.from] == blocks[changed.from]) ++changed.from;
    size_t same = 0;
    // The equal tail may not reach into the equal head. From [A, B] to [A, B, B] the head takes 2,
    // so the tail is 0 and one block is put in at 2; without the limit B would count twice and
    // `old_end` would fall below `from`.
    while (same < most - changed.from &&
           old_blocks[old_blocks.size() - 1 - same] == blocks[blocks.size() - 1 - same])
        ++same;
    changed.old_end = old_blocks.size() - same;
    changed.new_end = blocks.size() - same;
    return changed;
}

void take_changed(ReadingPane& pane, ChangedBlocks changed) {
    pane.is_read = true;
    pane.blocks = std::move(changed.blocks);
    // Equal blocks leave both ends at `from`, and the rows aren't touched.
    if (changed.from < changed.old_end || changed.from < changed.new_end)
        pane.rows.replace(changed.from, changed.old_end, changed.new_end - changed.from);
}

ui::Element reading_pane(MainWindow& window, Cx& cx, const ReadingPane& pane, const std::string& path) {
    if (!pane.is_read) return ui::column().fill_rest();
    if (pane.blocks->empty())
        return ui::column()
            .id("tx-empty")
            .fill_rest()
            .centred()
            .child(ui::text(translate("Nothing in here yet")).text_size(12.5f).colour(cx.theme().text_muted));
    // This may be called after the function has returned, so it owns what it needs: sharing
    // `blocks` keeps the pointers in `look` valid even when the pane has taken others.
    const auto block = [&window, cx, blocks = pane.blocks, rows = pane.rows,
                        folder = std::string(parent_path(path))](size_t i) mutable {
        if (i >= blocks->size()) return ui::Element();
        const PageBlock& shown = (*blocks)[i];
        // Whole neighbours stand 5 + 5 apart, pieces of one table 0 + 1.
        const float top = i == 0           ? 10
                          : !shown.goes_on ? 5
                                           : gap_within(shown.block),
                    bottom = i + 1 == blocks->size() ? 40
                             : shown.more            ? 0
                                                     : 5;
        MarkdownLook look = markdown_look(window, cx, "doc-" + std::to_string(i), folder);
        look.table = shown.table ? &*shown.table : nullptr;
        look.code = shown.code ? &*shown.code : nullptr;
        look.open = [blocks, rows, otherwise = std::move(look.open)](const std::string& link) {
            link.starts_with('#') ? show_heading(blocks, rows, link) : otherwise(link);
        };
        return ui::column()
            .id("doc-b", i)
            .padding(ui::Edges{22, top, 22, bottom})
            .colour(cx.theme().text)
            .child(show_markdown({&shown.block, 1}, look));
    };
    return ui::rows(pane.rows, block).id("tx-read-pane").fill_rest();
}

}  // namespace zelk::app
