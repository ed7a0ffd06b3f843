#pragma once
#include <functional>
#include <string>
#include <vector>

#include "ui/application.h"

namespace zelk::ui {

// Asks by the desktop's own dialog. `answer` comes later, on the thread of the windows.
void file_dialog(FileQuestion question, std::function<void(std::vector<std::string>)> answer);

}  // namespace zelk::ui
