#pragma once
#include <string>

namespace zelk {

// Hands a path or an address to the desktop's own program for it. Nothing is waited for, nothing reported.
void open_with_system(const std::string& target);

}  // namespace zelk
