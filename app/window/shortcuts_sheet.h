#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The keys that are worth knowing, over the dimmed window.
ui::Element shortcuts_sheet(Cx& cx);

}  // namespace zelk::app
