#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// What a task without messages shows: a greeting, the composer, and three ideas to begin with. Who has no
// project yet is led to one.
// Shown while nothing was said and no conversation is being opened.
bool shows_home(const App& app);
ui::Element home_page(MainWindow& window, Cx& cx);

}  // namespace zelk::app
