#pragma once
#include <optional>
#include <vector>

#include "app/parts/main_window.h"
#include "ui/element.h"

namespace zelk::app {

// Offers to fetch the voice models, and says how far that is or which step failed. None once they are there.
std::optional<ui::Element> voice_setup_card(Cx& cx);
// The same as rows of the settings, which stay.
std::vector<ui::Element> voice_rows(Cx& cx);

}  // namespace zelk::app
