#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;

// For the page about the program: whether there is a newer version, and what came with each.
ui::Element updates_section(MainWindow& window, ui::Cx<MainWindow>& cx);
ui::Element news_section(const ui::Theme& theme);

}  // namespace zelk::app
