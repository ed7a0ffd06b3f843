#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The conversation of the shown task, over the composer.
ui::Element task_page(MainWindow& window, Cx& cx);

}  // namespace zelk::app
