#include "ui/paint/blend.h"

#include <algorithm>

namespace zelk::ui {

void blend_colour(Pixel* row, int count, Pixel colour, const uint8_t* coverage) {
    const uint32_t opacity = colour >> 24;
    if (!coverage) {
        if (opacity == 255) return void(std::fill_n(row, count, colour));
        const uint32_t rest = 255 - opacity;
        for (int i = 0; i < count; i++) row[i] = colour + times(row[i], rest);
        return;
    }
    for (int i = 0; i < count; i++) {
        uint32_t share = coverage[i];
        if (share == 0) continue;
        if (share == 255 && opacity == 255)
            row[i] = colour;
        else
            row[i] = over(times(colour, share), row[i]);
    }
}

void blend_pixels(Pixel* row, int count, const Pixel* pixels, const uint8_t* coverage) {
    for (int i = 0; i < count; i++) {
        Pixel top = coverage ? times(pixels[i], coverage[i]) : pixels[i];
        uint32_t opacity = top >> 24;
        if (opacity == 255)
            row[i] = top;
        else if (opacity > 0)
            row[i] = over(top, row[i]);
    }
}

}  // namespace zelk::ui
