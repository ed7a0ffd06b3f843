#pragma once
#include <string>

namespace zelk {

// Hands a path or an address to the desktop's own program for it, and doesn't wait. False: there is none.
bool open_with_system(const std::string& target);

}  // namespace zelk
