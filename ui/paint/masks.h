#pragma once
#include <QImage>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ui/paint/image.h"
#include "ui/paint/round_box.h"

namespace zelk::ui {

// What painters prepare once and then use again and again. All of it in pixels of the screen, all of it kept
// in bounded memory.

struct Mask {
    int width = 0, height = 0;
    std::vector<uint8_t> coverage;
    size_t bytes_used() const { return coverage.size(); }
};

// A carried SVG as a shape without colours; empty where there is no such file.
std::shared_ptr<const Mask> icon_mask(const std::string& path, int width, int height, float turned);

// The blurred shadow of a round box, without its even middle: rows and columns there are like the middle one.
// It reaches `reach` pixels beyond the box on every side.
struct SoftBox {
    Mask mask;
    int reach = 0;
    size_t bytes_used() const { return mask.bytes_used(); }
    // The coverage of pixels [x0, x1) of a row of a shadow that is `width` by `height` with what it reaches.
    void row(int width, int height, int y, int x0, int x1, uint8_t* out) const;
};
std::shared_ptr<const SoftBox> soft_box(int width, int height, float radius, float blur);

// The image in another size, finely averaged.
QImage resized(const Image& image, int width, int height);

}  // namespace zelk::ui
