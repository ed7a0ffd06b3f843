#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/chat/turn_groups.h"
#include "app/markdown/render.h"
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

struct RowPlace {
    const ThreadState& thread;
    const std::vector<TranscriptGroup>& groups;
    size_t group = 0;
    const std::string* last_prompt = nullptr;  // of the last user message so far: what "retry" sends again
    bool above_card = false;                   // the turn's undo follows
};
ui::Element notice_row(const Notice& said, const ui::Theme& theme);
ui::Element transcript_row(MainWindow& window, Cx& cx, const RowPlace& place);

// How Markdown looks in the conversation, and what its links do. For elements that are made right away.
MarkdownLook markdown_look(MainWindow& window, Cx& cx, std::string name, const std::string& folder,
                           float size = 14);
// Markdown as in the conversation. `name` keeps its parts apart from others'; relative paths begin in
// `folder`.
ui::Element markdown_text(MainWindow& window, Cx& cx, std::string_view text, std::string name,
                          const std::string& folder, float size = 14);

ui::Element copy_button(std::string id, const ui::Theme& theme);
// The rule and the indent of everything that folds open.
ui::Element detail_panel(const ui::Theme& theme);
// A line that folds something open or shut under this key.
ui::Element fold_header(std::string id, std::string key, Cx& cx);

struct FollowUps {
    std::string_view body;             // the message without the block
    std::vector<std::string> prompts;  // at most three
};
FollowUps split_follow_ups(std::string_view message);

}  // namespace zelk::app
