#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The whole window: sidebar, the page that fills the main area, and what lies over them.
ui::Element root_view(MainWindow& window, Cx& cx);

}  // namespace zelk::app
