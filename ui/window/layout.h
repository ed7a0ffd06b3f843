#pragma once
#include "ui/element.h"

namespace zelk::ui {

// Gives every element of the tree its box. The root fills the window. Places are exact; painters bring them
// to whole pixels.
void lay_out(Element& root, float width, float height);
void lay_out(Element& root, Box place);

// The size of an element that stands alone, by its style and content: shares are of `around`, and where its
// width is open it takes at most `room`.
Point own_size(Element& element, Point around, float room);

}  // namespace zelk::ui
