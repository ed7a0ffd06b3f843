#pragma once
#include "app/parts/main_window.h"

namespace zelk::ui {
class Application;
}

namespace zelk::app {

// The keys that work everywhere in the window, the menus of desktops that show them, and what both do.
void install_actions(ui::Application& application, const ui::Entity<MainWindow>& window);

}  // namespace zelk::app
