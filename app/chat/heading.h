#pragma once
#include <string>

#include "ui/element.h"

namespace zelk::app {

// A large heading whose telling word is set in two display faces. In English only: elsewhere nobody knows
// which word that is.
ui::Element heading_with_font_pair(std::string words, ui::Colour colour, ui::Align lines = ui::Align::start);

}  // namespace zelk::app
