#pragma once
#include <cstdint>

#include "ui/colour.h"

namespace zelk::ui {

// Pixels are blue, green, red, opacity in one number, premultiplied.
using Pixel = uint32_t;

// All four parts times `share`, 255 being all of it.
inline Pixel times(Pixel p, uint32_t share) {
    uint32_t even = (p & 0xff00ff) * share, odd = (p >> 8 & 0xff00ff) * share;
    even = ((even + (even >> 8 & 0xff00ff) + 0x800080) >> 8) & 0xff00ff;
    odd = (odd + (odd >> 8 & 0xff00ff) + 0x800080) & 0xff00ff00;
    return even | odd;
}
inline Pixel over(Pixel top, Pixel below) { return top + times(below, 255 - (top >> 24)); }

inline Pixel premultiplied(Colour c) {
    return times(static_cast<Pixel>(c.r) << 16 | static_cast<Pixel>(c.g) << 8 | c.b, c.a) |
           static_cast<Pixel>(c.a) << 24;
}

// `coverage` null: all of each pixel.
void blend_colour(Pixel* row, int count, Pixel colour, const uint8_t* coverage);
void blend_pixels(Pixel* row, int count, const Pixel* pixels, const uint8_t* coverage);

}  // namespace zelk::ui
