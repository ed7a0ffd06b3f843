#pragma once
#include "app/panel/tabs.h"

namespace zelk::app {

// What the task works through: its checklist, and the agents that it handed work to.
TabHead tasks_head(MainWindow& window, Cx& cx, std::string_view part);
ui::Element tasks_tab(MainWindow& window, Cx& cx, std::string_view part);

}  // namespace zelk::app
