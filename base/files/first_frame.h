#pragma once
#include <string>
#include <string_view>

namespace zelk {

// Models look at still images only. The first frame of an animated PNG, GIF or WebP, as a file of its own.
struct FirstFrame {
    bool animated{};
    std::string image;  // empty when it isn't animated, or when its first frame can't be taken out
};
FirstFrame first_frame(std::string_view image);

}  // namespace zelk
