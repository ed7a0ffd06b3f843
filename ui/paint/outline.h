#pragma once
#include <vector>

#include "ui/paint/image.h"
#include "ui/style.h"

namespace zelk::ui {

// Where something of the picture can be seen: boxes in its own pixels, from top to bottom.
std::vector<Box> visible_parts(const Image& image);
// The same of a box with round corners.
std::vector<Box> rounded_parts(const Box& box, float radius);

}  // namespace zelk::ui
