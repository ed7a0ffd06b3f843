#pragma once
#include <string>

#include "app/studio/studio_view.h"

namespace zelk::app {

// Markdown, SVG and HTML: read, written, or both side by side.
StudioView open_text_view(const std::string& path);

}  // namespace zelk::app
