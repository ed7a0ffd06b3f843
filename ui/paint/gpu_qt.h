#pragma once
#include <memory>

#include "ui/paint/canvas.h"

namespace zelk::ui {

// Paints with OpenGL what the raster painter paints with the processor: the same plan, the same
// look. Belongs to the context that was current when it was made; that must be current again
// wherever it is used or dropped.
class GpuPainter {
public:
    // Null where OpenGL is too old, or done by the processor: then the raster painter
    // is several times faster.
    static std::unique_ptr<GpuPainter> make();
    virtual ~GpuPainter() = default;

    // The whole frame, into the framebuffer that is bound. The size in pixels of the screen.
    virtual void paint(const Canvas& canvas, int width, int height, float scale) = 0;
};

}  // namespace zelk::ui
