#pragma once
#include <set>
#include <string>

#include "ui/element.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// What the sidebar's view remembers.
struct SidebarMemory {
    bool open = true;
    ui::Scroll scroll;
    bool searching = false;
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search tasks"});
    bool show_archived = false;
    std::set<std::string> whole_projects;  // whose threads are all shown, not only the newest
    std::string hovered;                   // the thread under the pointer
    ui::Point menu_at;                     // where a menu was asked for with the right button
    std::string renaming;                  // the project whose name is being written
    ui::Entity<ui::TextInput> name = ui::make_text_input({.placeholder = "Project name"});
};

// New task, search, the threads by project, and the way to the settings.
ui::Element sidebar_view(MainWindow& window, Cx& cx);

void connect_sidebar(MainWindow& window, Cx& cx);  // once

}  // namespace zelk::app
