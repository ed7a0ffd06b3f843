#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ui/paint/image.h"
#include "ui/style.h"

// A landscape at the horizon, of soft light and of characters, that drifts by in nine seconds.
namespace zelk::app {

float smooth(float value);  // from 0 to 1, slowly at both ends

struct FieldPoint {
    float shade, glow, density, cover;
};
FieldPoint landscape_field(float x, float height);  // x: -1 to 1

constexpr int kLandscapePictures = 12;  // of one round
constexpr uint32_t kLandscapeDrifts = 27;
// On that ground; an invisible one shows through.
std::string landscape_pixels(int phase, bool dark, ui::Colour ground);
ui::Image landscape_between(std::string_view from, std::string_view to, float share);

// Where the pointer was, and how many seconds ago.
struct PointerMark {
    ui::Point at;
    float age = 0;
};
struct LandscapeTime {
    float seconds = 0;
    bool moves = false;
    std::optional<PointerMark> hover, press;
    bool plays() const { return (hover && hover->age < 0.7f) || (press && press->age < 1.2f); }
    uint32_t step() const;   // the characters change with it
    uint32_t drift() const;  // of the land, in so many places
};
struct LandscapeRow {
    std::string text;
    float weight = 0;  // its opacity
};
struct LandscapeSize {
    size_t columns, rows;
    bool operator==(const LandscapeSize&) const = default;
};
LandscapeSize landscape_size(float width, float height);
std::vector<LandscapeRow> landscape_rows(float width, float height, const LandscapeTime& time);

}  // namespace zelk::app
