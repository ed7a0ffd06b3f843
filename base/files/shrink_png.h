#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/image_type.h"

namespace zelk {

// A copy of a PNG that is too much for somebody, as JPEG: no side longer than `most_side`, at most
// `most_bytes`. What shines through becomes white. UnsupportedPng, and CannotFit for one that is too large to
// be read whole.
struct SmallerImage {
    std::string jpeg;
    ImageSize size;
};
Result<SmallerImage> shrink_png(std::string_view png, uint32_t most_side, size_t most_bytes);

}  // namespace zelk
