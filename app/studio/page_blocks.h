#pragma once
#include <optional>
#include <vector>

#include "app/markdown/document.h"
#include "app/markdown/render.h"

namespace zelk::app {

// What a page makes at once: a block, or a piece of one that is too long for that.
struct PageBlock {
    MarkdownBlock block;
    bool goes_on = false, more = false;  // from the one before; in the next one
    std::optional<TablePiece> table = {};
    std::optional<CodePiece> code = {};
    bool operator==(const PageBlock&) const = default;
};

// Lists, quotes, tables and paragraphs in pieces where they are long. Pieces of a list begin where their
// items say so: a change in one leaves the others as they were.
std::vector<PageBlock> page_blocks(std::vector<MarkdownBlock> blocks);

}  // namespace zelk::app
