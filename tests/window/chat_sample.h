#pragma once
#include "app/window/main_window.h"

namespace zelk::app {

// A conversation with one of everything in it.
void fill_with_sample(MainWindow& window, bool running);

}  // namespace zelk::app
