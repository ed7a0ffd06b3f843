#pragma once
#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The surface that the pages lie on: its corners beside the sidebar, and the person's picture behind them.
// False: there is none.
bool dress_canvas(MainWindow& window, Cx& cx, ui::Element& canvas, bool beside_sidebar);

// Takes over what the settings say of colours, language, motion and providers: once at the start, and when
// another window has changed some.
void take_settings(MainWindow& window);

}  // namespace zelk::app
