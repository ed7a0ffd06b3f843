#pragma once
#include <string>

#include "app/studio/studio_view.h"

namespace zelk::app {

// Whiteboards: an endless canvas with a dock of tools.
StudioView open_board_view(const std::string& path);

}  // namespace zelk::app
