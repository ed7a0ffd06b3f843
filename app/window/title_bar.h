#pragma once
#include "app/window/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// Over the main area: which project and task it shows, and whether that is working. Moves the window.
ui::Element title_bar(MainWindow& window, Cx& cx);

// Minimise, maximise, close.
ui::Element window_buttons(const ui::Theme& theme, Cx& cx);

std::string current_thread_title(const App& app);

}  // namespace zelk::app
