#pragma once
#include "ui/paint/canvas.h"

namespace zelk::ui {

// All that a command may touch, in pixels of ours. Nothing for those that only hold others together.
Box extent(const Canvas::Command& command);

Box joined(const Box& a, const Box& b);
Box common(const Box& a, const Box& b);  // no width or height where they don't meet

}  // namespace zelk::ui
