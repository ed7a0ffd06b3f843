#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/process/child.h"
#include "base/sync/cancel.h"

namespace zelk {

struct SvgPicture {
    int width = 0, height = 0;
    std::string pixels;  // blue, green, red, opacity: a byte each, premultiplied
};

// The picture as large as fits, drawn by a child of ours: few bytes can take minutes and all memory.
// `program` is ours, its arguments come from here. Fails with SvgBroken and what is wrong with it as text,
// with SvgTooSlow after five seconds, with SvgUnsupported where the library that draws it isn't installed.
Result<SvgPicture> draw_svg(Command program, std::string_view svg, int most_width, int most_height,
                            const Cancel& cancel);

constexpr std::string_view kDrawSvgForm =
    "--zelk-internal-draw-svg";  // and the two sizes; the text is its input
[[noreturn]] void run_draw_svg(const char* most_width, const char* most_height);

}  // namespace zelk
