#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::app {

// Dresses a character: whole ones, furs, and things for each place. `choose` gets the look that a click
// makes; `prefix` names the elements ("pet-look").
ui::Element wardrobe(std::string_view prefix, const std::string& look, const ui::Context& cx,
                     std::function<void(const std::string& look)> choose);

}  // namespace zelk::app
