#pragma once
#include <functional>
#include <string>
#include <vector>

#include "ui/application.h"

namespace zelk::ui {

// A window in which a path is typed, for desktops without any dialog for files.
// `answer` comes when it closes.
void ask_for_path(const FileQuestion& question, std::function<void(std::vector<std::string>)> answer);

}  // namespace zelk::ui
