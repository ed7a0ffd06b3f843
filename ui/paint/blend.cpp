/*
 * Lays one colour, or a row of premultiplied pixels, over the pixels of a row. `blend_colour` and
 * `blend_pixels` pick the way: vector loops take four pixels at a time, and the loops behind them
 * take what is left one by one. `blend_parts` and `blend_four` return the index of the first pixel
 * they haven't done, where the caller goes on. The vector steps round just as `times` does, so a
 * pixel comes out the same whichever loop reaches it.
 */
#include "ui/paint/blend.h"

#include <algorithm>
#include <cstring>

namespace zelk::ui {
namespace {

// Four pixels at once, as eight pairs of parts.
using Parts = uint16_t __attribute__((vector_size(16)));

void blend_even(Pixel* row, int count, Pixel colour) {
    const auto rest = static_cast<uint16_t>(255 - (colour >> 24));
    const Pixel four[4] = {colour, colour, colour, colour};
    Parts top;
    std::memcpy(&top, four, sizeof top);
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        Parts below;
        std::memcpy(&below, row + i, sizeof below);
        // A product is at most 255 * 255 = 65025, and with the rounding below 65407, so it fits in
        // 16 bits.
        Parts even = (below & 0xff) * rest, odd = (below >> 8) * rest;
        // Division by 255, rounded: 200 * 127 = 25400, plus 99, plus 128 is 25627, and the high
        // byte is 100.
        even = (even + (even >> 8) + 0x80) >> 8;
        // The upper parts belong in the high byte, so they are masked and not shifted down.
        odd = (odd + (odd >> 8) + 0x80) & 0xff00;
        // No part overflows as long as the colour is premultiplied: its parts are at most its
        // opacity, and those below at most `rest`.
        Parts mixed = top + (even | odd);
        std::memcpy(row + i, &mixed, sizeof mixed);
    }
    for (; i < count; i++) row[i] = colour + times(row[i], rest);
}

// As the single pixel below does it.
int blend_parts(Pixel* row, int count, Pixel colour, const uint8_t* coverage) {
    const Pixel four[4] = {colour, colour, colour, colour};
    Parts top;
    std::memcpy(&top, four, sizeof top);
    const Parts top_even = top & 0xff, top_odd = top >> 8;
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        uint32_t all;
        std::memcpy(&all, coverage + i, sizeof all);
        if (all == 0) continue;
        const uint8_t* c = coverage + i;
        const Parts share = {c[0], c[0], c[1], c[1], c[2], c[2], c[3], c[3]};
        Parts even = top_even * share, odd = top_odd * share;
        even = (even + (even >> 8) + 0x80) >> 8;
        odd = (odd + (odd >> 8) + 0x80) >> 8;
        // The odd-numbered entries of `odd` hold the opacities, here already lessened by the
        // coverage; each is doubled to serve both pairs of its pixel.
        const Parts rest =
            255 - Parts{odd[1], odd[1], odd[3], odd[3], odd[5], odd[5], odd[7], odd[7]};  // of the opacity
        Parts below;
        std::memcpy(&below, row + i, sizeof below);
        Parts below_even = (below & 0xff) * rest, below_odd = (below >> 8) * rest;
        below_even = (below_even + (below_even >> 8) + 0x80) >> 8;
        below_odd = (below_odd + (below_odd >> 8) + 0x80) & 0xff00;
        const Parts mixed = (even | odd << 8) + (below_even | below_odd);
        std::memcpy(row + i, &mixed, sizeof mixed);
    }
    return i;
}

// Most pictures are opaque nearly everywhere, or nothing at all.
int blend_four(Pixel* row, int count, const Pixel* pixels) {
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        const Pixel* p = pixels + i;
        // The top byte of the AND is 255 only if all four are opaque; that of the OR below is 0
        // only if all four are empty.
        if ((p[0] & p[1] & p[2] & p[3]) >> 24 == 255) {
            std::memcpy(row + i, p, 4 * sizeof(Pixel));
            continue;
        }
        if ((p[0] | p[1] | p[2] | p[3]) >> 24 == 0) continue;
        Parts top, below;
        std::memcpy(&top, p, sizeof top);
        std::memcpy(&below, row + i, sizeof below);
        const Parts opacity = top >> 8;
        const Parts rest = 255 - Parts{opacity[1], opacity[1], opacity[3], opacity[3],
                                       opacity[5], opacity[5], opacity[7], opacity[7]};
        Parts even = (below & 0xff) * rest, odd = (below >> 8) * rest;
        even = (even + (even >> 8) + 0x80) >> 8;
        odd = (odd + (odd >> 8) + 0x80) & 0xff00;
        const Parts mixed = top + (even | odd);
        std::memcpy(row + i, &mixed, sizeof mixed);
    }
    return i;
}

}  // namespace

void blend_colour(Pixel* row, int count, Pixel colour, const uint8_t* coverage) {
    const uint32_t opacity = colour >> 24;
    if (!coverage) {
        if (opacity == 255) return void(std::fill_n(row, count, colour));
        return blend_even(row, count, colour);
    }
    for (int i = blend_parts(row, count, colour, coverage); i < count; i++) {
        uint32_t share = coverage[i];
        if (share == 0) continue;
        if (share == 255 && opacity == 255)
            row[i] = colour;
        else
            row[i] = over(times(colour, share), row[i]);
    }
}

void blend_pixels(Pixel* row, int count, const Pixel* pixels, const uint8_t* coverage) {
    // With a coverage nothing goes through `blend_four`, and the loop does the whole row.
    for (int i = coverage ? 0 : blend_four(row, count, pixels); i < count; i++) {
        Pixel top = coverage ? times(pixels[i], coverage[i]) : pixels[i];
        uint32_t opacity = top >> 24;
        if (opacity == 255)
            row[i] = top;
        else if (opacity > 0)
            row[i] = over(top, row[i]);
    }
}

}  // namespace zelk::ui
