#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// What the sidebar's view remembers.
struct SidebarMemory {
    bool open = true;
    ui::Scroll scroll;
};

// New task, search, and the threads by project.
ui::Element sidebar_view(MainWindow& window, Cx& cx);

}  // namespace zelk::app
