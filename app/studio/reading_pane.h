#pragma once
#include <memory>
#include <string>
#include <vector>

#include "app/panel/tabs.h"
#include "app/studio/page_blocks.h"
#include "ui/window/scroll.h"

namespace zelk::app {

// A Markdown document as it reads. When the text changes only the blocks that differ are made anew: the
// others keep their heights, and what shows stays where it is.
struct ReadingPane {
    using Blocks = std::shared_ptr<const std::vector<PageBlock>>;
    Blocks blocks = std::make_shared<const std::vector<PageBlock>>();
    ui::Rows rows;
    bool is_read = false;  // before that it shows nothing
};

// From block `from` on, `old_end - from` blocks are replaced by `new_end - from` others.
struct ChangedBlocks {
    ReadingPane::Blocks blocks;
    size_t from = 0, old_end = 0, new_end = 0;
};
ChangedBlocks read_changed(const ReadingPane::Blocks& before, std::string_view text);  // on any thread
void take_changed(ReadingPane& pane, ChangedBlocks changed);

// `path` of the document: where relative links and pictures begin.
ui::Element reading_pane(MainWindow& window, Cx& cx, const ReadingPane& pane, const std::string& path);

}  // namespace zelk::app
