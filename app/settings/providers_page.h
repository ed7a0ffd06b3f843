#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

void connect_providers(MainWindow& window, Cx& cx);

ui::Element providers_page(MainWindow& window, Cx& cx);
void enter_providers(MainWindow& window);

// Nothing can be saved in settings that can't be read: they go to the backups, and new ones begin.
ui::Element damaged_settings(Cx& cx);

}  // namespace zelk::app
