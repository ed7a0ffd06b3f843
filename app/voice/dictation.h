#pragma once
#include "app/window/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// Speech becomes text in the composer, where its cursor was.

// Begins, or ends what runs and puts in what was heard.
void toggle_dictation(MainWindow& window, Cx& cx, std::string language);
// Ends it at once, and puts in what was understood so far unless it is discarded. Nothing where none runs:
// whoever wants the microphone calls this first.
void stop_dictation(MainWindow& window, Cx& cx, bool discard);
bool dictates(const MainWindow& window);

}  // namespace zelk::app
