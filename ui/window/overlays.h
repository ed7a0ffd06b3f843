#pragma once
#include "ui/element.h"

namespace zelk::ui {

// Where an overlay of this size goes: beside its anchor, on the other side where there is no room, and
// always 8 pixels inside the window.
Point place_of(const Overlay& overlay, Box anchor, Point size, Point window);

constexpr float kWindowMargin = 8;

}  // namespace zelk::ui
