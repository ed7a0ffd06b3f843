/*
 * Cuts Markdown blocks that are too long to make at once into pieces, and passes the others on
 * whole. page_blocks picks a cutter by kind and length, and add_pieces then marks how the pieces
 * hang together. Lists and code begin a piece where the hash of an item or line says so, which
 * lets the pieces after a change come out as before; tables are cut by count. Blocks that hold
 * others are cut from the inside out.
 */
#include "app/studio/page_blocks.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kLongList = 60, kItemsInOne = 20;  // about as many
constexpr size_t kMostWithin = 500;                 // blocks, and as many for 50 KB of text
constexpr size_t kLongTable = 60, kRowsInOne = 40;
constexpr size_t kLongCode = 32 << 10, kLeastLines = 50, kMostLines = 400;
constexpr size_t kLongWords = 8000, kBytesInOne = 4000;

// The first piece doesn't go on from another and the last has no more after it, so a single piece
// has neither mark.
void add_pieces(std::vector<PageBlock>& page, std::vector<MarkdownBlock> pieces) {
    for (size_t i = 0; i < pieces.size(); ++i)
        page.push_back({std::move(pieces[i]), i > 0, i + 1 < pieces.size()});
}

// Of a cell the beginning: it can't be cut between two pieces.
void shorten(InlineText& words) {
    if (words.text.size() <= kLongWords) return;
    // At the end of a whole character, so that the text stays valid UTF-8.
    words.text.resize(utf8_prefix(words.text, kLongWords).size());
    // Styles follow the cut: those beyond it go and one across it ends there. This comes before
    // the ellipsis, which would otherwise count as text they may cover.
    std::erase_if(words.styles, [&](const InlineStyle& style) { return style.begin >= words.text.size(); });
    for (InlineStyle& style : words.styles) style.end = std::min(style.end, words.text.size());
    words.text += "…";
}

std::vector<MarkdownBlock> cut_table(MarkdownBlock table) {
    std::vector<MarkdownBlock> pieces;
    for (auto& row : table.rows) {
        // 1001 rows make 25 pieces of 40 and one of a single row.
        if (pieces.empty() || pieces.back().rows.size() == kRowsInOne)
            pieces.push_back({.kind = MarkdownBlock::table});
        pieces.back().rows.push_back(std::move(row));
    }
    return pieces;
}

std::vector<MarkdownBlock> cut_code(const MarkdownBlock& code) {
    std::vector<MarkdownBlock> pieces;
    // As if a piece were full, so that the first line begins one and `pieces.back()` exists.
    size_t lines = kMostLines;
    const std::string_view text = code.words.text;
    // With <=, the empty line after a last line feed counts too: the pieces joined by line feeds
    // are the text again.
    for (size_t begin = 0; begin <= text.size(); ++lines) {
        const size_t end = std::min(text.find('\n', begin), text.size());
        const std::string_view line = text.substr(begin, end - begin);
        // After 50 lines, about one line in 50 begins a piece by its own content, wherever it
        // stands; at 400 lines one begins in any case.
        const bool begins = lines >= kLeastLines && std::hash<std::string_view>()(line) % kLeastLines == 0;
        if (lines == kMostLines || begins) {
            pieces.push_back({.kind = MarkdownBlock::code, .name = code.name});
            lines = 0;
        }
        std::string& piece = pieces.back().words.text;
        if (lines > 0) piece += '\n';
        piece += line;
        begin = end + 1;
    }
    return pieces;
}

// Between words, or letters where there is only one.
std::vector<MarkdownBlock> cut_paragraph(const InlineText& words) {
    std::vector<MarkdownBlock> pieces;
    auto style = words.styles.begin();
    for (size_t begin = 0; begin < words.text.size();) {
        const std::string_view rest = std::string_view(words.text).substr(begin);
        size_t size = utf8_prefix(rest, kBytesInOne).size();
        // The blank stays at the end of its piece, so nothing is lost between two. It may lie just
        // behind the limit, which makes a piece of 4001 bytes.
        if (const size_t blank = rest.rfind(' ', size); size < rest.size() && blank != rest.npos && blank > 0)
            size = blank + 1;
        MarkdownBlock piece{.kind = MarkdownBlock::paragraph};
        piece.words.text = rest.substr(0, size);
        // `style` keeps its place from piece to piece. Bold from 3990 to 4020, cut at 4000, is
        // 3990 to 4000 in one piece and 0 to 20 in the next.
        for (; style != words.styles.end() && style->begin < begin + size; ++style) {
            InlineStyle part = *style;
            part.begin = std::max(part.begin, begin) - begin;
            part.end = std::min(part.end - begin, size);
            piece.words.styles.push_back(std::move(part));
            if (style->end > begin + size) break;  // it goes on
        }
        pieces.push_back(std::move(piece));
        begin += size;
    }
    return pieces;
}

// Roughly the work a block makes: one for itself, for each full 100 bytes and for each row, and
// the same for all within. A paragraph of 250 bytes weighs 3.
size_t weight(const MarkdownBlock& block) {
    size_t all = 1 + block.words.text.size() / 100 + block.rows.size();
    for (const MarkdownBlock& child : block.children) all += weight(child);
    return all;
}

bool is_long(const MarkdownBlock& block) {
    // Blocks that hold none are measured by page_blocks itself; cut_holder relies on having at
    // least one child.
    if (block.children.empty()) return false;
    return (block.kind == MarkdownBlock::list && block.children.size() > kLongList) ||
           weight(block) > kMostWithin;
}

// As a quote goes on, or a list's item: without its mark.
MarkdownBlock next_piece(const MarkdownBlock& of) {
    switch (of.kind) {
        case MarkdownBlock::alert: return {.kind = MarkdownBlock::quote};
        case MarkdownBlock::note: return {.kind = MarkdownBlock::item};
        default: return {.kind = of.kind};
    }
}

// A list, a quote or whatever else holds blocks. Each piece stands in one like it.
std::vector<MarkdownBlock> cut_holder(MarkdownBlock whole) {
    // First each child that is too long is cut into parts, by calling this again where it holds
    // blocks itself; then the parts are gathered into pieces.
    std::vector<MarkdownBlock> parts, pieces;
    for (MarkdownBlock& child : whole.children) {
        const bool is_text = child.kind == MarkdownBlock::paragraph && child.words.text.size() > kLongWords;
        if (!is_text && !is_long(child)) {
            parts.push_back(std::move(child));
            continue;
        }
        for (MarkdownBlock& part : is_text ? cut_paragraph(child.words) : cut_holder(std::move(child)))
            parts.push_back(std::move(part));
    }
    size_t within = 0;
    for (MarkdownBlock& part : parts) {
        const size_t more = weight(part);
        // About one item in 20 begins a piece, by the text of its first block, so an added item
        // doesn't shift the later borders. The limits below catch lists where no item does.
        const bool begins = whole.kind == MarkdownBlock::list && !part.children.empty() &&
                            std::hash<std::string>()(part.children[0].words.text) % kItemsInOne == 0;
        // A part heavier than the limit gets a piece of its own, as it can't be divided here.
        if (pieces.empty() || begins || pieces.back().children.size() == kLongList ||
            within + more > kMostWithin) {
            pieces.push_back(next_piece(whole));
            within = 0;
        }
        within += more;
        pieces.back().children.push_back(std::move(part));
    }
    // next_piece left the mark off every piece; the first gets it back.
    pieces[0].kind = whole.kind;
    pieces[0].name = std::move(whole.name);
    return pieces;
}

}  // namespace

std::vector<PageBlock> page_blocks(std::vector<MarkdownBlock> blocks) {
    std::vector<PageBlock> page;
    page.reserve(blocks.size());
    size_t tables = 0;  // long ones
    for (MarkdownBlock& block : blocks) {
        // Before the columns are measured, so that they fit the shortened cells.
        for (auto& row : block.rows) std::ranges::for_each(row, shorten);
        if (is_long(block)) {
            add_pieces(page, cut_holder(std::move(block)));
        } else if (block.kind == MarkdownBlock::table && block.rows.size() > kLongTable) {
            // From all rows, and before they are moved away: pieces measured one by one would not
            // line up.
            const std::vector<TableColumn> columns = table_columns(block);
            const size_t first = page.size();
            add_pieces(page, cut_table(std::move(block)));
            // Reads the marks that add_pieces has set, so it has to come after it.
            for (size_t i = first; i < page.size(); ++i)
                page[i].table = TablePiece{columns, !page[i].goes_on, !page[i].more, tables};
            ++tables;
        } else if (block.kind == MarkdownBlock::code && block.words.text.size() > kLongCode) {
            // One copy of the whole text, shared by all its pieces.
            const auto whole = std::make_shared<const std::string>(block.words.text);
            const size_t first = page.size();
            add_pieces(page, cut_code(block));
            for (size_t i = first; i < page.size(); ++i)
                page[i].code = CodePiece{whole, !page[i].goes_on, !page[i].more};
        } else if ((block.kind == MarkdownBlock::paragraph || block.kind == MarkdownBlock::heading) &&
                   block.words.text.size() > kLongWords) {
            // Pieces are paragraphs here, even those of a heading.
            add_pieces(page, cut_paragraph(block.words));
        } else {
            page.push_back({std::move(block)});
        }
    }
    return page;
}

}  // namespace zelk::app
