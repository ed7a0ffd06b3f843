#pragma once

namespace zelk::ui {

class Window;

// What windows ask of the application behind its public face.
void settle_windows();                     // all show what changed
void forget_window(const Window& window);  // it closed; the last one ends the application

}  // namespace zelk::ui
