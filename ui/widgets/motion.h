#pragma once
#include <string>

#include "ui/element.h"

namespace zelk::ui {

// Easings: how far a movement is after the share `t` of its time, both from 0 to 1.
float ease_out_quint(float t);
float ease_out_cubic(float t);
float ease_in_out_quad(float t);

// Enters with a short fade from `distance` pixels below its place (above it where negative), once for each
// name.
Element fade_in(Element element, std::string name, float distance);

// A breathing opacity between `lowest` and 1, once in `seconds`.
Element pulse(Element element, std::string name, float lowest, float seconds = 1.4f);

}  // namespace zelk::ui
