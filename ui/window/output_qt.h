#pragma once
#include <QWindow>
#include <memory>
#include <vector>

#include "ui/paint/canvas.h"

namespace zelk::ui {

// How the frames of a window reach the screen.
class Output {
public:
    virtual ~Output() = default;
    // Shows these parts of the canvas; the rest is as it was shown before. False when this window or this
    // machine can't do it this way.
    virtual bool show(const Canvas& canvas, float scale, std::vector<Box> where) = 0;
    // What was shown last, when the window was covered; false when that is lost.
    virtual bool show_again() { return false; }
};

std::unique_ptr<Output> raster_output(QWindow& window);

// Asked before the window is created. Null where the processor does it as well: it has the first frame ready
// long before a driver is loaded, and takes half the memory.
std::unique_ptr<Output> gpu_output(QWindow& window);

}  // namespace zelk::ui
