#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// The settings' page of all that is remembered.
ui::Element memory_page(MainWindow& window, Cx& cx);

// The list alone: by scope, with a field to add, a search where there are many, and undo. `other_projects`:
// also what belongs to projects that aren't worked in now.
ui::Element memory_view(MainWindow& window, Cx& cx, bool other_projects);

}  // namespace zelk::app
