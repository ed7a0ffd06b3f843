#pragma once
#include <string>

#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

// A character that moves, in a square. Its figure stands in the middle, 0.85 of the way down.
struct Sprite {
    std::string id;          // two with the same one share a movement
    std::string name, then;  // as "zelk-wave", and what follows after one round of it; empty: it again
    float size = 0;
    bool still = false;  // as all of them are under reduced motion
};
// Without its pack it is a gap of that size.
ui::Element sprite(const Sprite& sprite, const ui::Context& cx);

// The same, standing on that point of what it is placed in.
ui::Element standing(const Sprite& sprite, float x, float y, const ui::Context& cx);

}  // namespace zelk::app
