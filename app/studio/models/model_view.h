#pragma once
#include <string>

#include "app/studio/studio_view.h"

namespace zelk::app {

// 3D models, turned by mouse, keys and touchpad.
StudioView open_model_view(const std::string& path);

}  // namespace zelk::app
