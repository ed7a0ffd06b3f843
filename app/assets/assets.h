#pragma once
#include <string_view>

namespace zelk::app {

// The content of a carried file, empty where there is none: `asset("icons/plus.svg")`. All files of this
// folder are carried; paths are written as they stand there, a backslash counts as a slash.
std::string_view asset(std::string_view path);

// Makes the carried fonts those of the toolkit. Nothing is read before a text needs it.
void use_carried_fonts();

}  // namespace zelk::app
