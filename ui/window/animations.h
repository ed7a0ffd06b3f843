#pragma once
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "ui/element.h"
#include "ui/window/scene.h"

namespace zelk::ui {

// When each animation began, by the element that it is drawn on.
class Animations {
public:
    // The look of an element as it is at this moment of its animations.
    void apply(uint64_t element, const std::vector<Animation>& animations, Look& look, Moment now,
               bool motion);
    // After each frame: those whose element isn't drawn any more are forgotten.
    void frame_ends();
    // Something still moves: another frame should follow.
    bool running() const { return running_; }

private:
    struct Run {
        Moment began;
        uint32_t frame;
    };
    std::unordered_map<uint64_t, Run> runs_;
    uint32_t frame_ = 0;
    size_t drawn_ = 0;
    bool moving_ = false, running_ = false;
};

}  // namespace zelk::ui
