#pragma once
#include "ui/paint/canvas.h"
#include "ui/theme.h"
#include "ui/window/spots.h"

namespace zelk::ui {

struct PaintState {
    const Theme& theme;
    Moment now;
    uint64_t dragged_over = 0;  // the element that would take what is dragged there
    uint64_t bar = 0;           // the element whose scroll bar is under the pointer, or held
};

// Paints one spot and all in it.
void paint(Canvas& canvas, const Spots& spots, int spot, const PaintState& state);

}  // namespace zelk::ui
