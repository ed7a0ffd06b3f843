#include "app/studio/page_blocks.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kLongList = 60, kItemsInOne = 20;  // about as many
constexpr size_t kLongTable = 60, kRowsInOne = 40;
constexpr size_t kLongCode = 32 << 10, kLeastLines = 50, kMostLines = 400;
constexpr size_t kLongWords = 8000, kBytesInOne = 4000;

void add_pieces(std::vector<PageBlock>& page, std::vector<MarkdownBlock> pieces) {
    for (size_t i = 0; i < pieces.size(); ++i)
        page.push_back({std::move(pieces[i]), i > 0, i + 1 < pieces.size()});
}

std::vector<MarkdownBlock> cut_list(MarkdownBlock list) {
    std::vector<MarkdownBlock> pieces;
    for (MarkdownBlock& item : list.children) {
        const bool begins = !item.children.empty() &&
                            std::hash<std::string>()(item.children[0].words.text) % kItemsInOne == 0;
        if (pieces.empty() || begins || pieces.back().children.size() == kLongList)
            pieces.push_back({.kind = MarkdownBlock::list});
        pieces.back().children.push_back(std::move(item));
    }
    return pieces;
}

std::vector<MarkdownBlock> cut_table(MarkdownBlock table) {
    std::vector<MarkdownBlock> pieces;
    for (auto& row : table.rows) {
        if (pieces.empty() || pieces.back().rows.size() == kRowsInOne)
            pieces.push_back({.kind = MarkdownBlock::table});
        pieces.back().rows.push_back(std::move(row));
    }
    return pieces;
}

std::vector<MarkdownBlock> cut_code(const MarkdownBlock& code) {
    std::vector<MarkdownBlock> pieces;
    size_t lines = kMostLines;
    const std::string_view text = code.words.text;
    for (size_t begin = 0; begin <= text.size(); ++lines) {
        const size_t end = std::min(text.find('\n', begin), text.size());
        const std::string_view line = text.substr(begin, end - begin);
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
        if (const size_t blank = rest.rfind(' ', size); size < rest.size() && blank != rest.npos && blank > 0)
            size = blank + 1;
        MarkdownBlock piece{.kind = MarkdownBlock::paragraph};
        piece.words.text = rest.substr(0, size);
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

}  // namespace

std::vector<PageBlock> page_blocks(std::vector<MarkdownBlock> blocks) {
    std::vector<PageBlock> page;
    page.reserve(blocks.size());
    for (MarkdownBlock& block : blocks) {
        if (block.kind == MarkdownBlock::list && block.children.size() > kLongList) {
            add_pieces(page, cut_list(std::move(block)));
        } else if (block.kind == MarkdownBlock::table && block.rows.size() > kLongTable) {
            const std::vector<TableColumn> columns = table_columns(block);
            const size_t first = page.size();
            add_pieces(page, cut_table(std::move(block)));
            for (size_t i = first; i < page.size(); ++i)
                page[i].table = TablePiece{columns, !page[i].goes_on, !page[i].more};
        } else if (block.kind == MarkdownBlock::code && block.words.text.size() > kLongCode) {
            const auto whole = std::make_shared<const std::string>(block.words.text);
            const size_t first = page.size();
            add_pieces(page, cut_code(block));
            for (size_t i = first; i < page.size(); ++i)
                page[i].code = CodePiece{whole, !page[i].goes_on, !page[i].more};
        } else if (block.kind == MarkdownBlock::paragraph && block.words.text.size() > kLongWords) {
            add_pieces(page, cut_paragraph(block.words));
        } else {
            page.push_back({std::move(block)});
        }
    }
    return page;
}

}  // namespace zelk::app
