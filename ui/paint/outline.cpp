/*
 * Describes the visible area of a picture or a round box as plain rectangles. Pictures are read
 * line by line into runs of visible pixels, and equal lines are merged into taller boxes; round
 * boxes become one middle part and a strip for each line of the corners.
 */
#include "ui/paint/outline.h"

#include <algorithm>
#include <cmath>

#include "ui/paint/image_qt.h"

namespace zelk::ui {

std::vector<Box> visible_parts(const Image& image) {
    constexpr int kFaint = 12;  // of 255: below that nobody sees it
    std::vector<Box> parts;
    if (!image) return parts;
    const QImage& pixels = image.pixels()->image;
    size_t above = 0;  // where the parts of the line before begin
    for (int y = 0; y < pixels.height(); ++y) {
        const size_t first = parts.size();
        for (int x = 0; x < pixels.width(); ++x) {
            if (qAlpha(pixels.pixel(x, y)) < kFaint) continue;
            const int from = x;
            while (x < pixels.width() && qAlpha(pixels.pixel(x, y)) >= kFaint) ++x;
            parts.push_back(
                {static_cast<float>(from), static_cast<float>(y), static_cast<float>(x - from), 1});
        }
        // A line like the one before makes that one taller.
        const bool same =
            first - above == parts.size() - first &&
            std::equal(parts.begin() + static_cast<ptrdiff_t>(above),
                       parts.begin() + static_cast<ptrdiff_t>(first),
                       parts.begin() + static_cast<ptrdiff_t>(first),
                       [](const Box& a, const Box& b) { return a.x == b.x && a.width == b.width; });
        // Lines merge only if all their runs agree. An empty line between two equal ones ends the
        // box, since `above` then points at no runs.
        if (!same) {
            above = first;
            continue;
        }
        for (size_t i = above; i < first; ++i) ++parts[i].height;
        parts.resize(first);
    }
    return parts;
}

std::vector<Box> rounded_parts(const Box& box, float radius) {
    const float round = std::floor(std::min(radius, box.height / 2));
    std::vector<Box> parts{{box.x, box.y + round, box.width, box.height - 2 * round}};
    for (float line = 0; line < round; ++line) {
        // Measured at the middle of the line: with round = 4 the outermost line has up = 3.5 and
        // is inset by 4 - 1.94, rounded to 2; the innermost has 0.5 and is inset by 0.
        const float up = round - line - 0.5f, in = std::round(round - std::sqrt(round * round - up * up));
        for (float y : {box.y + line, box.y + box.height - line - 1})
            parts.push_back({box.x + in, y, box.width - 2 * in, 1});
    }
    return parts;
}

}  // namespace zelk::ui
