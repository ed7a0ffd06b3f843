#pragma once
#include "ui/element.h"

namespace zelk::ui {

// Gives every element of the tree its box. The root fills the window. Places are exact; painters bring them
// to whole pixels.
void lay_out(Element& root, float width, float height);

}  // namespace zelk::ui
