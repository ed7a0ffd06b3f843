#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::background {

// By the desktop's own helper program. One that is missing does nothing, and none is waited for.
void show_notification(std::string_view title, std::string_view body);
// For a process that may end right behind it: waits until the desktop has it, for three seconds at most.
void show_last_notification(std::string_view title, std::string_view body);

// The first of these programs that can be started does it, with its words; ended after half a minute.
void run_helper(std::vector<std::vector<std::string>> choices);

}  // namespace zelk::background
