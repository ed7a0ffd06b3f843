#pragma once
#include <memory>
#include <string>
#include <vector>

#include "app/chat/chat_memory.h"
#include "app/chat/composer_view.h"
#include "app/settings/settings_view.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/app_state.h"
#include "background/store/app_store.h"
#include "ui/state/cx.h"

namespace zelk::app {

// All that the main window is drawn from: the state of the application, and what its views remember from one
// frame to the next (what is folded open, where a list stands, the text fields). Views are free functions of
// it.
struct MainWindow {
    background::AppStore* store = nullptr;  // outlives the window
    App app;
    ChatMemory chat;
    ComposerMemory composer;
    SidebarMemory sidebar;
    SettingsMemory settings;
    unsigned home_turn = 0;    // goes on with each new task: another greeting
    size_t ideas_offset = 0;   // of the ideas for a new task…
    std::string ideas_folder;  // …in this folder
    ui::Scroll home_scroll;
    std::string timed_notice;  // the notice that `notice_end` takes away
    ui::Task notice_end;
    bool shortcuts_open = false;
    bool was_active = true;         // in the last frame…
    uint64_t settings_changes = 0;  // …and what had come from other windows by then
    std::string open_menu;          // the name of the one menu that is open; empty: none
    ui::Scroll menu_scroll;
    std::vector<ui::Subscription> subscriptions;
};

using Cx = ui::Cx<MainWindow>;

}  // namespace zelk::app
