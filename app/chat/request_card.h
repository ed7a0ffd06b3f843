#pragma once
#include "app/window/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// What the engine waits for: may a call run, or what the person says to a question.
ui::Element request_card(MainWindow& window, Cx& cx, const PermissionRequest& request);

}  // namespace zelk::app
