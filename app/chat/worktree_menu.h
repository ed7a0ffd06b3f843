#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

inline constexpr std::string_view kWorktreeMenu = "worktree";  // MainWindow::open_menu

// The branch of the shown task's worktree, in the title bar; opens its menu: what is there, merging it,
// removing it. A small one shows no name.
ui::Element worktree_button(MainWindow& window, Cx& cx, const WorktreeRecord& record, bool is_small);

}  // namespace zelk::app
