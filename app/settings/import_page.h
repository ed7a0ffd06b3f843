#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

ui::Element import_page(MainWindow& window, Cx& cx);  // of the settings

}  // namespace zelk::app
