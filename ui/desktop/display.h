#pragma once
#include "base/error.h"

namespace zelk::ui {

// Finds the display server and tells Qt about it, which would end the process where there is none: NoDisplay.
// Called before Qt starts.
Result<void> choose_display();

}  // namespace zelk::ui
