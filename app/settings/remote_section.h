#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// How phones and other computers reach this one, and which of them it knows.
ui::Element remote_section(MainWindow& window, Cx& cx);
ui::Element instances_section(MainWindow& window, Cx& cx);
void read_remote_settings(MainWindow& window);  // others may have changed them

}  // namespace zelk::app
