/*
 * Computes a drifting landscape in two forms: as small colour pictures, one for each phase, and as
 * rows of characters with an opacity. landscape_field gives light and density at a point, and both
 * forms feed it the same wave, so picture and characters move together. Nothing is kept between
 * calls; what looks random is hashed from pixel or cell numbers, so equal input gives equal
 * output. LandscapeTime turns seconds into whole steps, which lets a caller tell whether the
 * characters would change.
 */
#include "app/landscape/field.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

#include "ui/paint/blend.h"

namespace zelk::app {
namespace {

constexpr float kRound = 2 * std::numbers::pi_v<float>, kCell = 8.4f, kLine = 18;
// From thin to dense; index 0 is the blank.
constexpr std::string_view kRamp = " =+xX0S8#@";
constexpr int kWidth = 560, kHeight = 280;  // of a picture

float clamped(float value) { return std::clamp(value, 0.0f, 1.0f); }
uint32_t scattered(uint32_t cell) {
    const uint32_t mixed = (cell ^ (cell >> 16)) * 0x7FEB352Du;
    return mixed ^ (mixed >> 16);
}
float chance(uint32_t cell) { return static_cast<float>(scattered(cell) % 1000) / 1000; }

}  // namespace

float smooth(float value) {
    const float t = clamped(value);
    return t * t * (3 - 2 * t);
}

// Height grows downwards. In the middle far equals height, and towards the sides it shrinks along
// a circle around (0, 1.2), so the light bends into an arc. shade runs from 0.24 to 1.06, hence
// the clamping by those who use it.
FieldPoint landscape_field(float x, float height) {
    const float far = 1.2f - std::hypot(0.5f * x, 1.2f - height), side = std::abs(x);
    const float glow = 0.38f * smooth((0.42f - far) / 0.52f);
    const float notch = 1 - 0.32f * smooth(height / 0.48f) * smooth((side - 0.65f) / 0.35f);
    const float shade =
        0.24f + glow + 0.44f * smooth((0.54f - height) / 0.42f) * smooth((side - 0.12f) / 0.83f);
    const float cover = smooth((0.81f - far) / 0.6f);
    return {shade, glow, smooth((1 - height) / 0.19f) * cover * notch, cover};
}

std::string landscape_pixels(int phase, bool dark, ui::Colour ground) {
    constexpr std::array<std::array<float, 3>, 4> kColours{
        {{30, 63, 216}, {246, 248, 255}, {165, 216, 255}, {56, 189, 248}}};
    const ui::Pixel below = ui::premultiplied(ground);
    const float strongest = dark ? 219 : 126, drift = static_cast<float>(phase) * kRound / kLandscapePictures;
    std::string pixels(size_t(kWidth) * kHeight * 4, '\0');
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const float u = static_cast<float>(x) / 279.5f - 1, v = static_cast<float>(y) / 279,
                        a = 4.5f * u - drift;
            // Over the twelve phases the drift takes both sines through whole turns, so picture 11
            // leads back into picture 0 without a jump.
            const float wave = 0.083f * std::sin(a) + 0.022f * std::sin(4 * v + 2 * a);
            const FieldPoint at = landscape_field(u, v + smooth((0.87f - v) / 0.32f) * wave);
            const uint32_t noise = ((53 * uint32_t(x) + 379) * uint32_t(y) + 137 * uint32_t(x)) % 97;
            const float jitter = (static_cast<float>(noise) / 97 - 0.5f) * 9;
            // Shade 0.65 gives place 1.5: halfway from the second colour to the third. At place 3
            // the band stays 2, or the next colour would lie past the table.
            const float place = 3 * smooth((at.shade - 0.3f) / 0.7f);
            const size_t band = std::min(static_cast<size_t>(place), size_t(2));
            const float horizon = std::min((1 - v) / 0.29f, 1.0f);  // whatever lies below shows through
            const float cover = at.cover * horizon * ((x + y) % 2 ? 0.82f : 1.0f),
                        alpha = std::clamp(cover * strongest, 0.0f, 255.0f);
            ui::Pixel pixel = static_cast<ui::Pixel>(alpha) << 24;
            for (size_t channel = 0; channel < 3; ++channel) {
                const float from = kColours[band][channel], to = kColours[band + 1][channel];
                const float value = std::clamp(
                    from + (to - from) * (place - static_cast<float>(band)) + jitter, 0.0f, 255.0f);
                pixel |= static_cast<ui::Pixel>(value * alpha / 255) << (16 - 8 * channel);
            }
            pixel = ui::over(pixel, below);
            std::memcpy(&pixels[size_t(y * kWidth + x) * 4], &pixel, sizeof pixel);
        }
    return pixels;
}

ui::Image landscape_between(std::string_view from, std::string_view to, float share) {
    constexpr ui::Pixel kEven = 0xff00ff;  // two parts of a pixel at once, with room between them
    const auto part = static_cast<ui::Pixel>(share * 256);
    std::string pixels(std::min(from.size(), to.size()), '\0');
    for (size_t i = 0; i + sizeof(ui::Pixel) <= pixels.size(); i += sizeof(ui::Pixel)) {
        ui::Pixel a, b;
        std::memcpy(&a, &from[i], sizeof a);
        std::memcpy(&b, &to[i], sizeof b);
        // The weights add up to 256, so a channel reaches at most 255 * 256 and can't spill into
        // its neighbour. A share of 0.25 weighs 192 to 64.
        const ui::Pixel even = (a & kEven) * (256 - part) + (b & kEven) * part;
        const ui::Pixel odd = (a >> 8 & kEven) * (256 - part) + (b >> 8 & kEven) * part;
        const ui::Pixel mixed = (even >> 8 & kEven) | (odd & ~kEven);
        std::memcpy(&pixels[i], &mixed, sizeof mixed);
    }
    return ui::Image::from_bgra(kWidth, kHeight, pixels);
}

uint32_t LandscapeTime::step() const {
    return moves ? static_cast<uint32_t>((plays() ? 20 : 3) * seconds) : 0;
}
uint32_t LandscapeTime::drift() const {
    return moves ? static_cast<uint32_t>(3 * seconds) % kLandscapeDrifts : 0;
}

// The 128 and 64 are margins of 64 and 32 pixels on both sides. 600 by 400 gives 728 / 8.4, so 87
// columns, and 424 / 18, so 24 rows.
LandscapeSize landscape_size(float width, float height) {
    const auto count = [](float length, float each, size_t most) {
        return std::clamp(static_cast<size_t>(std::ceil(std::max(length, 1.0f) / each)), size_t(1), most);
    };
    return {count(width + 128, kCell, 360), count(0.9f * height + 64, kLine, 70)};
}

std::vector<LandscapeRow> landscape_rows(float width, float height, const LandscapeTime& time) {
    const auto [columns, rows] = landscape_size(width, height);
    const float tall = 0.9f * height + 64, wide = width + 128;
    const float drift = kRound * static_cast<float>(time.drift()) / kLandscapeDrifts;
    const uint32_t step = time.step();
    const auto sparkles = [&](ui::Point at) {
        const auto distance = [&](const PointerMark& mark) {
            return std::hypot(at.x - mark.at.x, at.y - mark.at.y) / tall;
        };
        // A hover lights a disc with a radius of a tenth of the height, which shrinks to nothing
        // in 0.7 seconds; a press sends out a ring, which after 0.4 seconds lies around 0.3 of the
        // height.
        return (time.hover && (1 - time.hover->age / 0.7f) * 0.1f > distance(*time.hover)) ||
               (time.press && time.press->age < 1.2f &&
                std::abs(distance(*time.press) - 0.75f * time.press->age) < 0.075f);
    };
    // Only 64 percent of the rows, rounded up: 16 of 24. Below them thick is 0 even at the sides.
    std::vector<LandscapeRow> made((16 * rows + 24) / 25);
    for (size_t i = 0; i < made.size(); ++i) {
        const float y = (static_cast<float>(i) + 0.5f) / static_cast<float>(rows), down = tall * y - 32;
        const float ridge = smooth((0.87f - y) / 0.32f);
        std::string& text = made[i].text;
        for (size_t j = 0; j < columns; ++j) {
            const uint32_t cell = uint32_t(i) * 0x2E0CEE55u + uint32_t(j) * 0x77E8DA57u;
            const float across = (static_cast<float>(j) + 0.5f) / static_cast<float>(columns),
                        x = 2 * across - 1;
            const float u = 4.5f * x - drift;
            const FieldPoint at =
                landscape_field(x, (0.083f * std::sin(u) + 0.022f * std::sin(2 * u + 4 * y)) * ridge + y);
            const float thick = smooth((0.1f * x * x + 0.53f - y) / 0.23f) * 0.78f * std::sqrt(at.density);
            // The chance of a gap hangs on the cell and not on the step, so gaps don't flicker
            // while characters sparkle.
            if (down < 20 || chance(cell) > thick) {
                text += ' ';
            } else if (time.moves && sparkles({wide * across - 64, down})) {
                text += kRamp[1 + static_cast<size_t>(9 * chance(cell + step * 0xBD827375u))];
            } else {
                // Shade 0.5 lands between 4 and about 7 on the ramp. The lowest shade still gives
                // 1.4, so no blank comes from here.
                const float value = 10 * at.shade + 0.65f * chance(cell + 0x38875A5Fu) +
                                    2.4f * chance(cell + 0x7B04E6EAu) - 1;
                text += kRamp[static_cast<size_t>(std::clamp(std::round(value), 0.0f, 9.0f))];
            }
        }
        // At y = 0.51 the first two factors are 1 and the last is a half, so the row gets 0.5.
        made[i].weight = (0.25f + 0.75f * smooth((y - 0.065f) / 0.11f)) * smooth((1 - y) / 0.19f) *
                         smooth((std::abs(1.2f - y) - 0.39f) / 0.6f);
    }
    return made;
}

}  // namespace zelk::app
