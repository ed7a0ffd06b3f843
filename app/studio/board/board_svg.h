#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "app/studio/board/board.h"

namespace zelk::app {

// The board as a picture of its own: light colours on white, whatever the window looks like.
std::string board_svg(const BoardItems& items);

// "plan.svg" for "plan.zelkboard.json".
std::string board_svg_name(std::string_view path);

// Words on lines that are about as wide as told, in the type that boards have.
std::vector<std::string> wrap_label(std::string_view text, float width);
float label_width(std::string_view text);  // about, on one line

}  // namespace zelk::app
