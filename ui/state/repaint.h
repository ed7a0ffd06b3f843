#pragma once

namespace zelk::ui {

// What drawings paint has changed, and nothing else: all windows are painted anew, and no view runs for that.
void repaint();

}  // namespace zelk::ui
