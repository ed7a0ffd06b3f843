#pragma once
#include <cstdint>

namespace zelk::ui {

// A colour with its opacity, not premultiplied. Nothing at all is drawn in the default one.
struct Colour {
    uint8_t r = 0, g = 0, b = 0, a = 0;

    bool operator==(const Colour&) const = default;
    bool visible() const { return a != 0; }

    // The same colour, more transparent: opacity times `share`.
    constexpr Colour faded(float share) const {
        return {r, g, b, static_cast<uint8_t>(static_cast<float>(a) * share + 0.5f)};
    }
    // This colour with `share` (0 to 1) of the other in it.
    constexpr Colour mixed(Colour other, float share) const {
        auto mix = [share](uint8_t from, uint8_t to) {
            return static_cast<uint8_t>(static_cast<float>(from) * (1 - share) +
                                        static_cast<float>(to) * share + 0.5f);
        };
        return {mix(r, other.r), mix(g, other.g), mix(b, other.b), mix(a, other.a)};
    }
};

constexpr Colour rgb(uint32_t hex, float opacity = 1) {
    return Colour{static_cast<uint8_t>(hex >> 16), static_cast<uint8_t>(hex >> 8), static_cast<uint8_t>(hex),
                  255}
        .faded(opacity);
}

constexpr Colour kWhite = rgb(0xffffff), kBlack = rgb(0x000000);

}  // namespace zelk::ui
