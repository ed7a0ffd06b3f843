#pragma once
#include <optional>

#include "app/parts/main_window.h"
#include "ui/element.h"

// What the title bar offers for the task that shows.
namespace zelk::app {

// Beside the panel of a small window there is only room for the title and icons.
bool is_title_bar_tight(MainWindow& window, Cx& cx);

std::optional<ui::Element> more_button(MainWindow& window, Cx& cx);     // its small extras
std::optional<ui::Element> browser_button(MainWindow& window, Cx& cx);  // while it has a page to show
std::optional<ui::Element> changes_button(MainWindow& window, Cx& cx);  // how much it changed

}  // namespace zelk::app
