#pragma once
#include <string>

#include "ui/paint/image.h"

namespace zelk::app {

ui::Image pair_code(const std::string& text);  // as a camera reads it; none when the text is too long

}  // namespace zelk::app
