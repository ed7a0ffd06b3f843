#include "app/parts/main_window.h"

#include <utility>

namespace zelk::app {

void close_palette(MainWindow& window) {
    if (std::exchange(window.palette, std::nullopt)) window.app.focus_composer = true;
}

}  // namespace zelk::app
