/*
 * Works out where the thumbs of a scrolling element lie, whether the pointer is near them and how
 * strongly they show, and turns a pulled thumb back into an offset. All of it is derived from the
 * spot's box and the shared place, so the element must have a `scroll`.
 */
#include "ui/window/scroll_bars.h"

#include <algorithm>

#include "ui/window/scroll_place.h"

namespace zelk::ui {
namespace {

constexpr float kThick = 5, kInset = 2, kShortest = 28, kReach = 12;

Scroll::Place& place_of(const Spot& spot) { return spot.element->more->scroll->place(); }

struct Track {
    float start, length, thumb, largest;  // along the bar
};

Track track_of(const Spot& spot, bool vertical) {
    const Point most = place_of(spot).largest;
    const float largest = vertical ? most.y : most.x;
    const float view = vertical ? spot.box.height : spot.box.width;
    const float length = view - 2 * kInset;
    // A zero thumb stands for no bar. From a view of 56 on, the length is at least 52, which keeps
    // the clamp's bounds in order. A view of 400 with 3600 to scroll gets a thumb of 396 * 400 /
    // 4000 = 39.6.
    if (largest < 1 || view < 2 * kShortest) return {};
    return {(vertical ? spot.box.y : spot.box.x) + kInset, length,
            std::clamp(length * view / (view + largest), kShortest, length), largest};
}

}  // namespace

Box thumb_of(const Spot& spot, bool vertical) {
    const Track track = track_of(spot, vertical);
    if (track.thumb == 0) return {};
    const Point offset = place_of(spot).offset;
    const float at =
        track.start + (track.length - track.thumb) * (vertical ? offset.y : offset.x) / track.largest;
    if (vertical) return {spot.box.x + spot.box.width - kThick - kInset, at, kThick, track.thumb};
    return {at, spot.box.y + spot.box.height - kThick - kInset, track.thumb, kThick};
}

bool near_bar(const Spot& spot, bool vertical, Point at) {
    if (track_of(spot, vertical).thumb == 0 || !spot.seen.contains(at)) return false;
    return vertical ? at.x >= spot.box.x + spot.box.width - kReach
                    : at.y >= spot.box.y + spot.box.height - kReach;
}

void pull_thumb(const Spot& spot, bool vertical, float to, Moment now) {
    const Track track = track_of(spot, vertical);
    if (track.thumb == 0 || track.thumb >= track.length) return;
    // Starting from the present offset leaves the other axis as it is; `turn_to` clamps a pull
    // beyond the track.
    Point offset = place_of(spot).offset;
    (vertical ? offset.y : offset.x) = (to - track.start) / (track.length - track.thumb) * track.largest;
    place_of(spot).turn_to(offset, now);
}

float bar_strength(const Spot& spot, Moment now) {
    const Moment moved = place_of(spot).moved;
    if (moved == Moment()) return 0;
    const std::chrono::duration<float> fading = now - moved - kBarStays;
    // Full strength lasts 900 ms; after 1025 ms half is left.
    return std::clamp(1 - fading / std::chrono::duration<float>(kBarFades), 0.f, 1.f);
}

}  // namespace zelk::ui
