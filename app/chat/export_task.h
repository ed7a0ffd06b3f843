#pragma once
#include "app/parts/main_window.h"

namespace zelk::app {

void export_task(MainWindow& window, Cx& cx);  // the one that shows, to where the person wants it

}  // namespace zelk::app
