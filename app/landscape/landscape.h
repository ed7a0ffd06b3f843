#pragma once
#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct LandscapeOptions {
    float width = 0, height = 0;  // of what it lies behind
    ui::Corners corners{};
    bool moves = true;          // as long as somebody looks
    bool over_picture = false;  // else only the page's colour lies below
};
// Behind what a page shows, at its top. Its characters answer the pointer.
ui::Element landscape(const LandscapeOptions& options, const ui::Context& cx);

}  // namespace zelk::app
