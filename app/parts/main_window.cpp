/*
 * Closes the palette and hands back the focus, once for each opening.
 */
#include "app/parts/main_window.h"

#include <utility>

#include "app/parts/commands.h"

namespace zelk::app {

void close_palette(MainWindow& window) {
    if (std::exchange(window.palette, std::nullopt)) take_focus(window.before_palette);
}

}  // namespace zelk::app
