/*
 * Turns boxes into whole pixels and tells how much of each pixel a round-cornered box covers. A
 * RoundBox gets its corners from corner_of, which makes a coverage table once per size and keeps
 * it in one shared map, so boxes hold plain pointers into it. The row methods read those tables,
 * mirroring one quarter into all four places.
 */
#include "ui/paint/round_box.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>

namespace zelk::ui {
namespace {

// Keyed by the radii in eighths of a pixel. Adding to a map leaves its other nodes in place, so
// pointers to corners last until it is cleared.
std::map<std::pair<int, int>, Corner>& corners_made() {
    static auto& made = *new std::map<std::pair<int, int>, Corner>;
    return made;
}

// By the distance to the ellipse, as the other painter does it.
Corner make_corner(float rx, float ry) {
    Corner corner{rx, ry, static_cast<int>(std::ceil(rx)), static_cast<int>(std::ceil(ry)), {}};
    corner.coverage.resize(static_cast<size_t>(corner.width) * static_cast<size_t>(corner.height));
    uint8_t* out = corner.coverage.data();
    for (int y = 0; y < corner.height; y++)
        for (int x = 0; x < corner.width; x++) {
            float dx = std::max(rx - (static_cast<float>(x) + 0.5f), 0.0f) / rx;
            float dy = std::max(ry - (static_cast<float>(y) + 0.5f), 0.0f) / ry;
            float away = std::sqrt(dx * dx + dy * dy);
            float slope = std::sqrt(dx * dx / (rx * rx) + dy * dy / (ry * ry));
            // Negative inside the curve; for a circle it is r * (away - 1). With both radii 4,
            // pixel (1, 1) has away 0.88 and distance -0.46, so its coverage is 246. Where dx and
            // dy are both 0, the pixel counts as fully inside.
            float distance = slope > 0 ? away * (away - 1) / slope : -1;
            *out++ = static_cast<uint8_t>(std::clamp(0.5f - distance, 0.0f, 1.0f) * 255 + 0.5f);
        }
    return corner;
}

const Corner* corner_of(float rx, float ry) {
    if (rx < 0.4f || ry < 0.4f) return nullptr;
    Corner& corner =
        corners_made()[{static_cast<int>(std::lround(rx * 8)), static_cast<int>(std::lround(ry * 8))}];
    if (corner.width == 0) corner = make_corner(rx, ry);
    return &corner;
}

}  // namespace

void forget_old_corners() {
    // Round boxes made before this point into the map, so none of them may be used after it is
    // cleared.
    if (corners_made().size() > 256) corners_made().clear();
}

PixelBox to_pixels(const Box& box, float scale) {
    auto side = [scale](float from, float size, int& begin, int& end) {
        begin = static_cast<int>(std::floor(from * scale + 0.5f));
        float length = size * scale;
        // Up to 4 pixels the length is rounded by itself: 1.5 gives 2 pixels both at 0 and at 0.5,
        // where rounding the two ends would give 2 and 1. Longer boxes round both ends, so
        // neighbours that share an edge meet.
        end = length <= 4 ? begin + std::max(size > 0 ? 1 : 0, static_cast<int>(length + 0.5f))
                          : static_cast<int>(std::floor((from + size) * scale + 0.5f));
    };
    PixelBox out;
    side(box.x, box.width, out.x0, out.x1);
    side(box.y, box.height, out.y0, out.y1);
    return out;
}

float border_pixels(float width, float scale) {
    return width > 0 ? std::max(1.0f, std::floor(width * scale + 0.01f)) : 0;
}

RoundBox::RoundBox(const PixelBox& place, const std::array<std::array<float, 2>, 4>& radii) : box(place) {
    for (size_t i = 0; i < 4; i++) corners[i] = corner_of(radii[i][0], radii[i][1]);
}

RoundBox::RoundBox(const PixelBox& place, const Corners& radius, float scale) : box(place) {
    // Half the shorter side, so opposite curves can't cross: in 20 by 10 pixels a radius of 8
    // becomes 5.
    float most = static_cast<float>(std::min(place.width(), place.height())) / 2;
    std::array all{radius.top_left, radius.top_right, radius.bottom_right, radius.bottom_left};
    for (size_t i = 0; i < 4; i++) {
        float r = std::min(all[i] * scale, most);
        corners[i] = i > 0 && all[i] == all[i - 1] ? corners[i - 1] : corner_of(r, r);
    }
}

int RoundBox::left_part(int y) const {
    if (corners[0] && y - box.y0 < corners[0]->height) return corners[0]->width;
    return corners[3] && box.y1 - 1 - y < corners[3]->height ? corners[3]->width : 0;
}
int RoundBox::right_part(int y) const {
    if (corners[1] && y - box.y0 < corners[1]->height) return corners[1]->width;
    return corners[2] && box.y1 - 1 - y < corners[2]->height ? corners[2]->width : 0;
}

void RoundBox::row(int y, int x0, int x1, uint8_t* out) const {
    std::memset(out, 255, static_cast<size_t>(std::max(0, x1 - x0)));
    auto apply = [&](const Corner* corner, bool right, bool bottom) {
        if (!corner) return;
        int row = bottom ? box.y1 - 1 - y : y - box.y0;
        if (row >= corner->height) return;
        const uint8_t* coverage = corner->coverage.data() + static_cast<ptrdiff_t>(row) * corner->width;
        int from = right ? box.x1 - corner->width : box.x0;
        for (int x = std::max(from, x0); x < std::min(from + corner->width, x1); x++) {
            uint8_t share = coverage[right ? box.x1 - 1 - x : x - box.x0];
            // Two tables can share a pixel, as when both are 3 wide in a box of 5; the smaller
            // coverage counts.
            out[x - x0] = std::min(out[x - x0], share);
        }
    };
    apply(corners[0], false, false);
    apply(corners[1], true, false);
    apply(corners[2], true, true);
    apply(corners[3], false, true);
}

}  // namespace zelk::ui
