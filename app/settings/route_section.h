#pragma once
#include "app/parts/blocks.h"

namespace zelk::app {

// Which models a task goes on with when its own can't answer, and in what order.
ui::Element route_section(MainWindow& window, Cx& cx);

}  // namespace zelk::app
