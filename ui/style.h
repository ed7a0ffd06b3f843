#pragma once
#include <cmath>
#include <cstdint>
#include <limits>

namespace zelk::ui {

// All lengths are logical pixels; y grows downwards.
struct Point {
    float x = 0, y = 0;
};

struct Box {
    float x = 0, y = 0, width = 0, height = 0;

    bool contains(Point p) const { return p.x >= x && p.y >= y && p.x < x + width && p.y < y + height; }
    bool operator==(const Box&) const = default;
};

// Pixels, a share of the parent's inner size, or left to the content. A share of a size that the parent
// takes from its own content counts as left to the content.
class Length {
public:
    constexpr Length() = default;
    constexpr Length(float pixels) : value_(pixels) {}  // implicit: .width(120)
    static constexpr Length percent(float value) {
        Length length(value / 100);
        length.share_ = true;
        return length;
    }

    // The pixels, NaN where they are left to the content.
    float of(float parent) const { return share_ ? value_ * parent : value_; }
    bool is_set() const { return !std::isnan(value_); }

private:
    float value_ = std::numeric_limits<float>::quiet_NaN();
    bool share_ = false;
};

constexpr Length percent(float value) { return Length::percent(value); }

struct Edges {
    float left = 0, top = 0, right = 0, bottom = 0;
};

enum class Direction : uint8_t { row, column };
enum class Justify : uint8_t { start, center, end, between };
enum class Align : uint8_t { stretch, start, center, end, baseline };

// How an element takes its place: the flexbox model, with borders and padding inside width and height.
struct Style {
    Direction direction = Direction::row;
    bool wrap = false;  // lines follow one another from the start, a gap apart
    // Outside the flow, placed by left, top, right and bottom inside the parent's border.
    bool absolute = false;
    bool clip = false;  // what sticks out is cut off, so the element may become smaller than its content
    Justify justify = Justify::start;
    Align align = Align::stretch;  // of the children, across the direction

    bool aligns_itself = false;  // then `align_self` counts in place of the parent's `align`
    Align align_self = Align::stretch;
    float grow = 0, shrink = 1;
    Length basis;

    Length width, height, min_width, min_height, max_width, max_height;
    Length left, top, right, bottom;
    Edges padding, border, margin;
    float column_gap = 0, row_gap = 0;  // between things side by side, and one below the other
};

}  // namespace zelk::ui
