#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace zelk::tui {

// What a cell of the terminal can look like. A colour is the terminal's own, one of its 256, or exact.
struct Colour {
    enum class Kind : uint8_t { standard, indexed, rgb } kind{};
    uint8_t r{}, g{}, b{};  // an indexed colour's number is in r
    bool operator==(const Colour&) const = default;
};
struct Style {
    Colour text, background;
    bool bold{}, dim{}, italic{}, underline{}, strike{}, inverse{};
    bool operator==(const Style&) const = default;
};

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
