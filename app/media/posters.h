#pragma once
#include <optional>
#include <string>

#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// The picture file that stands for a film, made behind the scenes where there is none yet: the window is
// drawn anew then. Nothing until it is there, and where none can be made.
std::optional<std::string> poster_for(MainWindow& window, Cx& cx, const std::string& video);

// For the film as it is now: one that changes gets another.
std::string poster_path(const std::string& video);
bool make_poster(const std::string& video, const std::string& poster, const Cancel& stop);

}  // namespace zelk::app
