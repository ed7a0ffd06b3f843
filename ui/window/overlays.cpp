/*
 * Places an overlay by working out each axis on its own: a corner of the overlay is laid on a
 * corner of the anchor, mirrored if that fits better, then pushed inside the window margin.
 */
#include "ui/window/overlays.h"

#include <algorithm>

namespace zelk::ui {
namespace {

// 0, ½ or 1: how far along its side a corner lies.
float along(Overlay::Corner corner, bool down) {
    if (corner == Overlay::centre) return 0.5f;
    if (down) return corner == Overlay::bottom_left || corner == Overlay::bottom_right ? 1 : 0;
    return corner == Overlay::top_right || corner == Overlay::bottom_right ? 1 : 0;
}

struct Side {
    float from, length;  // the anchor's
    float of, own, shift;
};

float place(const Side& side, float size, float window) {
    // Too large for both margins, it is centred. This also keeps the bounds of the clamp below in
    // order.
    if (size > window - 2 * kWindowMargin) return (window - size) / 2;
    auto start = [&](float of, float own, float shift) {
        return side.from + side.length * of - size * own + shift;
    };
    auto outside = [&](float at) {
        return std::max({kWindowMargin - at, at + size + kWindowMargin - window, 0.f});
    };
    // An anchor from 500 to 530, of 1, own 0, shift 4, size 200 and window 600 give 534, which is
    // 142 too far; mirrored it is 500 - 200 - 4 = 296, which fits.
    float at = start(side.of, side.own, side.shift);
    const float other = start(1 - side.of, 1 - side.own, -side.shift);
    if (outside(at) > 0 && outside(other) < outside(at)) at = other;
    return std::clamp(at, kWindowMargin, window - kWindowMargin - size);
}

}  // namespace

Point place_of(const Overlay& overlay, Box anchor, Point size, Point window) {
    const Overlay::Corner of = overlay.of, own = overlay.own;
    return {place({anchor.x, anchor.width, along(of, false), along(own, false), overlay.shift.x}, size.x,
                  window.x),
            place({anchor.y, anchor.height, along(of, true), along(own, true), overlay.shift.y}, size.y,
                  window.y)};
}

}  // namespace zelk::ui
