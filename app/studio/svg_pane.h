#pragma once
#include <optional>
#include <string>

#include "base/process/child.h"
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

// An SVG document as a picture, as large as its room.
struct SvgPane {
    ui::Image picture;          // the last one that could be drawn
    std::string error;          // why the text as it is now couldn't
    int width = 0, height = 0;  // for which it was asked for last, in pixels of the screen
};

struct DrawnSvg {
    ui::Image picture;
    std::string error;
};
// On a worker: waits for the child that draws, `program`.
DrawnSvg draw_document(const Command& program, const std::string& svg, int width, int height,
                       const Cancel& cancel);

// `sized` hears in each frame how large the room is, in pixels of the screen.
ui::Element svg_pane(const SvgPane& pane, const ui::Context& cx, std::function<void(int, int)> sized);

}  // namespace zelk::app
