#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

ui::Element glide_page(MainWindow& window, Cx& cx);
void open_glide(MainWindow& window, Cx& cx);
ui::Element glide_button(MainWindow& window, Cx& cx);  // leads there, at the foot of the sidebar

}  // namespace zelk::app
