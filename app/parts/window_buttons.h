#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// Minimise, maximise, close: at the window's right edge, whatever shows there.
ui::Element window_buttons(const ui::Theme& theme, Cx& cx);

}  // namespace zelk::app
