#include <cstdint>
#include <cstdlib>

#include "base/files/first_frame.h"
#include "base/files/image_type.h"
#include "base/files/shrink_png.h"

// What comes out is an image of the same type that is still, and its size can be asked for. A PNG can be made
// smaller.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view image(reinterpret_cast<const char*>(data), size);
    if (auto smaller = zelk::shrink_png(image, 8, 4000); smaller && smaller->jpeg.size() > 4000) std::abort();
    zelk::FirstFrame frame = zelk::first_frame(image);
    if (frame.image.empty()) return 0;
    if (!frame.animated || zelk::image_type(frame.image) != zelk::image_type(image)) std::abort();
    if (zelk::first_frame(frame.image).animated) std::abort();
    zelk::image_size(frame.image);
    return 0;
}
