#pragma once
#include "app/parts/main_window.h"

namespace zelk::ui {
class Application;
}

namespace zelk::app {

// Opens the main window with the threads and settings of this person, and an engine for the next task. The
// store outlives the window. On the way out `stop_app` ends the engines.
ui::Entity<MainWindow> open_main_window(ui::Application& application, background::AppStore& store);

}  // namespace zelk::app
