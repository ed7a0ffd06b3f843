#pragma once
#include <optional>

#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// The branch of the folder that is worked in, with a list of the others and a field for a new one. Nothing
// where there is none.
std::optional<ui::Element> branch_picker(MainWindow& window, Cx& cx);

void connect_branches(MainWindow& window, Cx& cx);  // once

}  // namespace zelk::app
