/*
 * Gives shapes to movements: easing curves, two ready-made animations that are attached to an
 * element, and a Slide that its owner asks for its share in each frame. The animations only
 * describe a change of the look and keep no time here. Slide keeps its own: open() notes where to
 * set off, and share() starts the clock and moves on.
 */
#include "ui/widgets/motion.h"

#include <cmath>
#include <numbers>

#include "ui/state/loop.h"

namespace zelk::ui {

float ease_out_quint(float t) { return 1 - std::pow(1 - t, 5.f); }
float ease_out_cubic(float t) { return 1 - std::pow(1 - t, 3.f); }
float ease_in_out_quad(float t) { return t < 0.5f ? 2 * t * t : 1 - (2 - 2 * t) * (2 - 2 * t) / 2; }

Element fade_in(Element element, std::string name, float distance) {
    return std::move(element).animate({.name = std::move(name),
                                       .seconds = 0.18f,
                                       .easing = ease_out_quint,
                                       .change = [distance](Look& look, float p) {
                                           // Multiplied and added, so an opacity or shift that the
                                           // look already has is kept.
                                           look.opacity *= p;
                                           look.shift_y += (1 - p) * distance;
                                       }});
}

Element pulse(Element element, std::string name, float lowest, float seconds) {
    return std::move(element).animate({.name = std::move(name),
                                       .seconds = seconds,
                                       .repeats = true,
                                       .easing = ease_in_out_quad,
                                       .change = [lowest](Look& look, float p) {
                                           float wave =
                                               0.5f + 0.5f * std::sin(2 * std::numbers::pi_v<float> * p);
                                           // With `lowest` 0.42 the opacity is 0.71 at p = 0, 1 at
                                           // 0.25 and 0.42 at 0.75.
                                           look.opacity *= lowest + (1 - lowest) * wave;
                                       }});
}

void Slide::open(bool wanted) {
    if (wanted == open_) return;
    // At rest it sets off from its end, while moving from what was last shown, so turning round
    // midway doesn't jump.
    from_ = from_ < 0 ? (open_ ? 1.f : 0.f) : shown_;
    open_ = wanted;
    began_.reset();
}

float Slide::share(const Context& cx) {
    const float end = open_ ? 1 : 0;
    // Without motion a started slide is dropped and the end shows at once.
    if (!cx.motion()) from_ = -1;
    if (from_ < 0) return end;
    const Moment now = loop::now();
    if (!began_) began_ = now;  // with the first frame, so that a late one doesn't skip the way
    const float t = std::chrono::duration<float>(now - *began_).count() / 0.22f;
    if (t >= 1) {
        from_ = -1;
        return end;
    }
    cx.next_frame();
    return shown_ = from_ + (end - from_) * ease_out_cubic(t);
}

}  // namespace zelk::ui
