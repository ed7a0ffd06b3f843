#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "ui/look.h"

namespace zelk::ui {

// Pixels of the screen: [x0, x1) by [y0, y1).
struct PixelBox {
    int x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    int width() const { return x1 - x0; }
    int height() const { return y1 - y0; }
    bool empty() const { return x1 <= x0 || y1 <= y0; }
    PixelBox cut(const PixelBox& o) const {
        return {x0 > o.x0 ? x0 : o.x0, y0 > o.y0 ? y0 : o.y0, x1 < o.x1 ? x1 : o.x1, y1 < o.y1 ? y1 : o.y1};
    }
    PixelBox joined(const PixelBox& o) const {
        return {x0 < o.x0 ? x0 : o.x0, y0 < o.y0 ? y0 : o.y0, x1 > o.x1 ? x1 : o.x1, y1 > o.y1 ? y1 : o.y1};
    }
    bool operator==(const PixelBox&) const = default;
};

// Edges on whole pixels; what has a size keeps at least one, and thin things keep their
// thickness while they move.
PixelBox to_pixels(const Box& box, float scale);
float border_pixels(float width, float scale);

// How much of each pixel a quarter of an ellipse covers, the round side at the top left.
struct Corner {
    float rx = 0, ry = 0;
    int width = 0, height = 0;
    std::vector<uint8_t> coverage;
};
void forget_old_corners();  // those that boxes point to

// A box of whole pixels whose corners are round.
struct RoundBox {
    PixelBox box;
    std::array<const Corner*, 4> corners{};  // from the top left on, clockwise; null: square

    RoundBox() = default;
    RoundBox(const PixelBox& box,
             const std::array<std::array<float, 2>, 4>& radii);  // in pixels, across and down
    RoundBox(const PixelBox& box, const Corners& radius, float scale);
    bool square() const { return !corners[0] && !corners[1] && !corners[2] && !corners[3]; }

    // How many pixels at each end of a row are covered in part.
    int left_part(int y) const;
    int right_part(int y) const;
    // The coverage of the row's pixels [x0, x1), which lie in the box.
    void row(int y, int x0, int x1, uint8_t* out) const;
};

}  // namespace zelk::ui
