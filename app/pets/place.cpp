/*
 * Works out where a pet and its bubble go, in the coordinates of the displays. Both functions look
 * for the display that holds the middle of the pet and otherwise take the first one, or a stand-by
 * size where the list is empty. The result is then pushed back inside that display.
 */
#include "app/pets/place.h"

#include <algorithm>

namespace zelk::app {
namespace {

constexpr ui::Box kNoDisplay{0, 0, 1280, 800};

// The right and lower edges are outside, so a point on the border of two displays belongs to one
// of them.
bool holds(const ui::Box& box, ui::Point at) {
    return at.x >= box.x && at.y >= box.y && at.x < box.x + box.width && at.y < box.y + box.height;
}
const ui::Box* display_at(const std::vector<ui::Box>& displays, ui::Point at) {
    const auto found =
        std::ranges::find_if(displays, [&](const ui::Box& display) { return holds(display, at); });
    return found == displays.end() ? nullptr : &*found;
}
// `from` wins where the range is turned round, as on a display narrower than the pet; std::clamp
// does not allow such a range.
float clamped(float value, float from, float to) { return std::max(from, std::min(value, to)); }

}  // namespace

ui::Point pet_place(const PetRecord& pet, size_t number, const std::vector<ui::Box>& displays) {
    constexpr float kEdge = 12;
    const float width = pet_width(pet.size), height = pet_height(pet.size);
    // The middle of the body is looked up, not the feet: feet on the lower edge of a display are
    // already outside it.
    if (pet.spot)
        if (const ui::Box* display = display_at(displays, {pet.spot->x, pet.spot->y - height / 2}))
            return {clamped(pet.spot->x - width / 2, display->x, display->x + display->width - width),
                    clamped(pet.spot->y - height, display->y, display->y + display->height - height)};
    const ui::Box display = displays.empty() ? kNoDisplay : displays[0];
    const float right = display.x + display.width, bottom = display.y + display.height;
    // On 1280 x 800, a medium pet (128 x 96) gets x = 1280 - 12 - 140 = 1128 as number 1 and 988
    // as number 2, both at y = 692.
    return {clamped(right - kEdge - static_cast<float>(number) * (width + kEdge), display.x, right - width),
            std::max(bottom - height - kEdge, display.y)};
}

BubblePlace bubble_place(const ui::Box& pet, const std::vector<ui::Box>& displays) {
    constexpr float kGap = 4, kMargin = 8;
    const float middle = pet.x + pet.width / 2;
    const ui::Box* found = display_at(displays, {middle, pet.y + pet.height / 2});
    const ui::Box display = found ? *found : displays.empty() ? kNoDisplay : displays[0];
    const float bottom = display.y + display.height, room_above = pet.y - display.y,
                room_below = bottom - pet.y - pet.height;
    BubblePlace place;
    // Above is preferred when 384 are free there; otherwise the roomier side wins, and the clamp
    // below may then push the bubble over the pet.
    place.above = room_above >= kBubbleHeight + kGap || room_above >= room_below;
    const float y = place.above ? pet.y - kBubbleHeight - kGap : pet.y + pet.height + kGap;
    place.at = {clamped(middle - kBubbleWidth / 2, display.x + kMargin,
                        display.x + display.width - kMargin - kBubbleWidth),
                clamped(y, display.y, bottom - kBubbleHeight)};
    // Taken after the clamp, so it still points at the pet when the bubble was moved. With a
    // middle of 1192 on a display 1280 wide, the left edge is 812 and the tail 380.
    place.tail = middle - place.at.x;
    return place;
}

}  // namespace zelk::app
