#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "ui/element.h"
#include "ui/state/cx.h"

namespace zelk::ui {

struct EffortLevel {
    std::string value, label;
};

// Picks one of a few levels, lowest first, by the pointer. Its owner keeps the value and hears of a new one
// when the pointer lets go. The highest level glows.
struct EffortSlider {
    std::string id, caption = "Effort";
    std::vector<EffortLevel> levels;  // at least one
    std::string current;              // an unknown one counts as the first; case doesn't matter
    std::string marked;               // with a taller tick: the model's own choice; may be empty
    float width = 200;
    std::function<void(std::string value)> on_change;
};
Element effort_slider(EffortSlider slider, const Context& cx);

// "xhigh" is "Extra", "ultra" is "Ultracode", others begin with a capital.
std::string effort_name(std::string_view label);

}  // namespace zelk::ui
