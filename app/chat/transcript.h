#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The conversation of the current thread, scrolling, with what runs and what is asked at its end. Empty where
// no thread is shown.
ui::Element transcript(MainWindow& window, Cx& cx);

}  // namespace zelk::app
