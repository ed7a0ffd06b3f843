#pragma once
#include <string>
#include <vector>

#include "engine/terminal/style.h"

namespace zelk::tui {

using terminal::Colour;
using terminal::Style;

// Text in one look. Whoever makes a span makes it safe first: no control characters, no broken UTF-8.
struct Span {
    std::string text;
    Style style;
    std::string link;  // where a click leads; empty: nowhere
    bool operator==(const Span&) const = default;
};

// One row of the screen, never wider than it was made for.
using Line = std::vector<Span>;

}  // namespace zelk::tui
