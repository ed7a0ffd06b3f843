#pragma once
#include "ui/window/scene_window.h"

namespace zelk::ui {

// A window of tests: as large as it is told, with all of its events from them.
std::shared_ptr<SceneWindow> headless_window(const WindowOptions& options);

}  // namespace zelk::ui
