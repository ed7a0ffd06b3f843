#pragma once
#include <functional>
#include <string>

namespace zelk {

// Hands a path or an address to the desktop's own program for it, and doesn't wait. False: there is none.
bool open_with_system(const std::string& target);

// The same for a page that we send somebody to, who may want no browser to open by itself
// (ZELK_NO_OPEN_BROWSER). False: it didn't.
bool open_page(const std::string& address);

// Hears, on another thread, of what was handed over though no program could open it.
void when_nothing_opens(std::function<void(const std::string& target)> told);

void reveal_in_folder(const std::string& path);  // opens the folder that the file is in

}  // namespace zelk
