/*
 * Turns the time since an animation was first drawn into a progress and lets the animation change
 * the look by it. apply() runs for what is drawn in a frame, then frame_ends() once: a run that
 * the frame didn't touch is dropped, and begins anew if it comes back.
 */
#include "ui/window/animations.h"

#include <cmath>
#include <functional>

namespace zelk::ui {

void Animations::apply(uint64_t element, const std::vector<Animation>& animations, Look& look, Moment now,
                       bool motion) {
    for (const Animation& animation : animations) {
        const uint64_t id = element ^ (std::hash<std::string_view>()(animation.name) * 0x9e3779b97f4a7c15);
        auto [run, fresh] = runs_.try_emplace(id, Run{now, frame_});
        if (fresh || run->second.frame != frame_) ++drawn_;
        run->second.frame = frame_;

        float progress = 1;
        if (motion && animation.seconds > 0) {
            const std::chrono::duration<double> passed = now - run->second.began;
            double share = passed.count() / animation.seconds;
            // Keeps the fraction: after 2.3 rounds the share is 0.3, so a repeating animation
            // never ends.
            if (animation.repeats) share -= std::floor(share);
            if (share < 1) progress = static_cast<float>(share), moving_ = true;
        }
        if (animation.easing) progress = animation.easing(progress);
        if (animation.change) animation.change(look, progress);
    }
}

void Animations::frame_ends() {
    // Equal counts mean that every run was drawn, which saves the search.
    if (drawn_ != runs_.size())
        std::erase_if(runs_, [this](auto& run) { return run.second.frame != frame_; });
    running_ = moving_;
    moving_ = false;
    drawn_ = 0;
    ++frame_;
}

}  // namespace zelk::ui
