#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// The settings' page of the companions: which are out, how they look and speak.
ui::Element pets_page(MainWindow& window, Cx& cx);

}  // namespace zelk::app
