#pragma once
#include <cstdint>

namespace zelk::terminal {

// What a cell of a terminal can look like. A colour is the terminal's own, one of its 256, or exact.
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

}  // namespace zelk::terminal
