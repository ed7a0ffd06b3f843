#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "app/markdown/code_block.h"
#include "app/markdown/document.h"
#include "app/state/references.h"
#include "base/text/interface_language.h"
#include "ui/element.h"
#include "ui/theme.h"

namespace zelk::app {

// A table's column: room for its longest word first, then more of what is left for longer texts.
struct TableColumn {
    size_t word = 1, text = 1;  // the longest, in letters
    void hold(std::string_view cell);
    bool operator==(const TableColumn&) const = default;
};
std::vector<TableColumn> table_columns(const MarkdownBlock& table);

// A long table may be shown piece by piece, with the columns of the whole.
struct TablePiece {
    std::vector<TableColumn> columns;
    bool begins = true, ends = true;
    size_t number = 0;  // of the table: its pieces scroll sideways together
    bool operator==(const TablePiece&) const = default;
};

struct MarkdownLook {
    ui::Theme theme;
    float size = 14;  // of the text
    ui::Font font = ui::kInherited;
    std::string name;    // of the document: keeps the names of its elements apart from others'
    std::string folder;  // where relative paths begin; empty: they lead nowhere
    std::function<std::string(Phrase)> translate;
    // A click on a link: a web address, or an absolute path.
    std::function<void(const std::string& target)> open;
    // A picture or a film in the text, under that name. None: a chip with its address stands there.
    std::function<ui::Element(const MediaSource& source, std::string id)> media;
    std::function<ui::Image(const std::string& address)> site_icon;  // empty where none is known
    // Where a table that is too wide for its words stands, under that name. None: it is never wider.
    std::function<ui::Scroll(const std::string& name)> scroll;
    // The one block that is shown is such a piece.
    const TablePiece* table = nullptr;
    const CodePiece* code = nullptr;
};

// A document as it was read, in the full width of its parent.
ui::Element show_markdown(std::span<const MarkdownBlock> blocks, const MarkdownLook& look);

ui::Colour link_colour(const ui::Theme& theme);

}  // namespace zelk::app
