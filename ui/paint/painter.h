#pragma once
#include <functional>
#include <string_view>
#include <vector>

#include "ui/paint/canvas.h"

namespace zelk::ui {

// The canvas in memory, as it looks on a screen with `scale` pixels for one of ours.
Image picture_of(const Canvas& canvas, float width, float height, float scale = 1);

// Where two frames look different: a few boxes on whole pixels of ours, none where they are alike.
std::vector<Box> changes(const Canvas& before, const Canvas& now);

// Where painters find the files that icons name. Set once, before the first frame.
void set_icon_files(std::function<std::string_view(std::string_view path)> content);

}  // namespace zelk::ui
