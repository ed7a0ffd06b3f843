#pragma once
#include <string>
#include <vector>

#include "app/parts/page_memory.h"
#include "app/state/app_state.h"
#include "background/store/app_store.h"
#include "ui/state/cx.h"
#include "ui/window/scroll.h"

namespace zelk::app {

// All that the main window is drawn from: the state of the application, and what its views remember. Views
// are free functions of it.
struct MainWindow {
    background::AppStore* store = nullptr;  // outlives the window
    App app;
    PageMemory memory;
    bool shortcuts_open = false;
    std::string open_menu;  // the name of the one menu that is open; empty: none
    ui::Scroll menu_scroll;
    std::vector<ui::Subscription> subscriptions;
};

using Cx = ui::Cx<MainWindow>;

}  // namespace zelk::app
