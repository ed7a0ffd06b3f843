#pragma once
#include <optional>

#include "app/window/main_window.h"
#include "ui/element.h"

// What the title bar offers for the task that shows.
namespace zelk::app {

std::optional<ui::Element> more_button(MainWindow& window, Cx& cx);  // its small extras
std::optional<ui::Element> changes_button(MainWindow& window,
                                          Cx& cx);  // what differs in its folder, to commit
void show_changes(MainWindow& window, Cx& cx);
void connect_toolbar(MainWindow& window, Cx& cx);  // once

}  // namespace zelk::app
