#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// What the engine waits for: may a call run, or what the person says to a question.
// While it has the focus, numbers answer it.
ui::Element request_card(MainWindow& window, Cx& cx, const PermissionRequest& request);

// Whether a key that the composer would take is none for it, or not yet: it was pressed for a card that only
// just came, or for one that is gone.
bool is_key_of_card(MainWindow& window, Cx& cx, const ui::KeyEvent& event);

// An answer in one's own words, once for the window.
void connect_requests(MainWindow& window, Cx& cx);

}  // namespace zelk::app
