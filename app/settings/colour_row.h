#pragma once
#include <string_view>

#include "app/config/theme.h"
#include "app/parts/blocks.h"
#include "base/text/interface_language.h"

namespace zelk::app {

// One of the theme's three colours, with a grid of others and a field to write one below it when it is open.
ui::Element colour_row(MainWindow& window, Cx& cx, ThemePart part, Phrase label, uint32_t colour);
void close_colour_picker(MainWindow& window);

// Builds the colours anew from what the store says, for every window.
void apply_theme(MainWindow& window);

}  // namespace zelk::app
