#pragma once
#include <cstdint>
#include <optional>

#include "ui/colour.h"
#include "ui/style.h"

namespace zelk::ui {

struct Corners {
    float top_left = 0, top_right = 0, bottom_right = 0, bottom_left = 0;
    constexpr Corners() = default;
    constexpr Corners(float all) : Corners(all, all, all, all) {}  // implicit: .radius(8)
    constexpr Corners(float tl, float tr, float br, float bl)
        : top_left(tl), top_right(tr), bottom_right(br), bottom_left(bl) {}
    bool operator==(const Corners&) const = default;
};
constexpr Corners kRound{9999};  // a pill or a circle

// From one edge of the box to the other; angle 0 goes up, 90 to the right.
struct Gradient {
    float angle = 180;
    Colour from, to;
    float from_at = 0, to_at = 1;  // where on the way, 0 to 1
};

struct Shadow {
    float x = 0, y = 0, blur = 0, spread = 0;
    Colour colour;
};

// How an element is painted; nothing here moves its neighbours. Its place stands in `Style`.
struct Look {
    Colour fill, border;  // the border's widths are those of the style
    Corners radius;
    float opacity = 1;               // of the element and all that is in it
    float shift_x = 0, shift_y = 0;  // painted, and hit by the pointer, that far from its place
    bool visible = true;             // unseen elements keep their place and take no events
};

enum class Weight : uint16_t {
    inherited = 0,
    light = 300,
    normal = 400,
    medium = 500,
    semibold = 600,
    bold = 700
};
enum class Slant : uint8_t { inherited, upright, italic };

// A family of fonts, by number: cheap to carry. 0 is that of the surrounding text.
using Font = uint8_t;
// Others come from `font_named` (ui/text/fonts.h).
constexpr Font kInherited = 0, kSans = 1, kMono = 2, kSerif = 3;

// What isn't set is taken from the element around.
struct TextStyle {
    Colour colour;  // invisible: not set
    float size = 0;
    float line_height = 0;     // of one line, in pixels; 0 with a size of its own: 1.5 times the size
    float letter_spacing = 0;  // pixels between letters
    Font font = kInherited;
    Weight weight = Weight::inherited;
    Slant slant = Slant::inherited;
    bool operator==(const TextStyle&) const = default;
};

// Laid over an element while the pointer is on it, or while files are dragged over it. It can't move
// anything: no view and no layout runs for it.
struct LookChange {
    std::optional<Colour> fill, border, text;
    std::optional<float> opacity;
    std::optional<bool> visible;
    bool underline = false;
};

enum class Cursor : uint8_t {
    inherited,
    arrow,
    hand,
    text,
    column_resize,
    row_resize,
    crosshair,
    grab,
    grabbing,
    forbidden
};

}  // namespace zelk::ui
