#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "engine/terminal/style.h"

namespace zelk::terminal {

// Applies the parameters of one `ESC [ … m` to the style. What isn't modelled (blinking, double underlines)
// is passed over.
void apply_sgr(std::span<const uint16_t> parameters, Style& style);

// Appends the shortest sequence that leads from one style to the other; nothing when they are the same.
void append_sgr(std::string& out, const Style& from, const Style& to);

// For terminals that can't show exact colours: the nearest of the 256; other colours as they are.
Colour nearest_indexed(const Colour& colour);

}  // namespace zelk::terminal
