#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// Over the main area: which project and task it shows, and whether that is working. Moves the window.
// `at_edge`: it reaches the window's right edge, where the window's own buttons are.
ui::Element title_bar(MainWindow& window, Cx& cx, bool at_edge);

}  // namespace zelk::app
