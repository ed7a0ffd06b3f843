#pragma once
#include "app/window/main_window.h"
#include "ui/element.h"

namespace zelk::app {

ui::Element import_page(MainWindow& window, Cx& cx);  // of the settings

}  // namespace zelk::app
