#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The conversation of the current thread, scrolling, with what runs and what is asked at its end. Empty where
// no thread is shown.
ui::Element transcript(MainWindow& window, Cx& cx);

// The running turn in a few words, by the call that runs.
std::string live_status(const ThreadState& thread);

}  // namespace zelk::app
