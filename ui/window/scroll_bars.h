#pragma once
#include "ui/window/spots.h"

namespace zelk::ui {

// Scroll bars are thin thumbs over the content. They show for a while after somebody scrolled, and under the
// pointer. The spot is that of a scrolling element.

Box thumb_of(const Spot& spot, bool vertical);  // in the window; empty where all fits
bool near_bar(const Spot& spot, bool vertical, Point at);
// Scrolls so that the thumb begins at this x or y.
void pull_thumb(const Spot& spot, bool vertical, float to, Moment now);

// How much of the bars shows, 0 to 1, after the last scrolling.
float bar_strength(const Spot& spot, Moment now);
constexpr std::chrono::milliseconds kBarStays{900}, kBarFades{250};

}  // namespace zelk::ui
