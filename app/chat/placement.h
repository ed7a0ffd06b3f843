#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// Under the composer of a new task: where it will run, in which project, and on which branch.
ui::Element placement_bar(MainWindow& window, Cx& cx);

}  // namespace zelk::app
