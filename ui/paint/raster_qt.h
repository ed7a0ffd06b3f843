#pragma once
#include <QImage>
#include <vector>

#include "ui/paint/canvas.h"

namespace zelk::ui {

// Paints the canvas anew inside the boxes (on whole pixels of ours) and leaves the rest of the target as it
// is. The target's pixels are premultiplied, `scale` of them for one of ours; its own pixel ratio is ignored.
void paint(const Canvas& canvas, QImage& target, float scale, const std::vector<Box>& where);

}  // namespace zelk::ui
