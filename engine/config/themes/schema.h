#pragma once
#include <string>

namespace zelk::config::themes {

// The JSON Schema of a theme file, by which editors complete and check it.
std::string theme_schema();

}  // namespace zelk::config::themes
