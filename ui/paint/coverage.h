#pragma once
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "ui/paint/canvas.h"
#include "ui/paint/round_box.h"

namespace zelk::ui {

// How much of each pixel a path covers, row by row: most of a path's box is empty.
struct Coverage {
    static constexpr uint32_t kAll = UINT32_MAX;
    struct Span {
        int x0, x1;
        uint32_t at;  // in `shares`; kAll: all of each pixel
    };
    PixelBox place;                    // counted from the pixel that holds the path's 0, 0
    std::vector<uint32_t> row_begins;  // in `spans`, and the end of the last row
    std::vector<Span> spans;
    std::vector<uint8_t> shares;
    size_t bytes_used() const;
};

// A path on its way to the pixels: all that its coverage depends on.
struct PathOnPixels {
    float zoom = 1, width = 0;  // pixels for one of the path's units, and of the line; width 0: filled
    float right = 0, down = 0;  // where the path's 0, 0 lies in its pixel
    PixelBox part;              // what lies elsewhere is left out
};
// The coverage of the paths that were drawn lately, in bounded memory.
class Coverings {
public:
    struct Part {
        int x, y;  // the pixel that its places are counted from
        std::shared_ptr<const Coverage> coverage;
    };
    // What of the path touches the area; `x` and `y` say where its 0, 0 lies. New parts are empty
    // until `make_missing`.
    void find(const SharedPath& path, float zoom, float width, double x, double y, const PixelBox& area,
              std::vector<Part>& parts);
    void make_missing();  // several threads do it where that pays

private:
    std::shared_ptr<const Coverage> get(const SharedPath& path, const PathOnPixels& how);
    struct Wanted {
        std::shared_ptr<Coverage> coverage;
        SharedPath path;
        PathOnPixels how;
    };
    std::vector<Wanted> wanted_;
    std::unordered_map<uint64_t, std::shared_ptr<Coverage>> fresh_, old_;
    size_t filled_ = 0;
};

}  // namespace zelk::ui
