#pragma once
#include "app/window/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The projects with their threads, and the switch to those that were archived.
ui::Element thread_list(MainWindow& window, Cx& cx);

void save_project_name(MainWindow& window);

}  // namespace zelk::app
