#pragma once
#include "ui/window/scene_window.h"

namespace zelk::ui {

// A window of the desktop.
std::shared_ptr<SceneWindow> platform_window(const WindowOptions& options);

}  // namespace zelk::ui
