#pragma once
#include <string>

namespace zelk {

// Hands a path or an address to the desktop's own program for it, and doesn't wait. False: there is none.
bool open_with_system(const std::string& target);

void reveal_in_folder(const std::string& path);  // opens the folder that the file is in

}  // namespace zelk
