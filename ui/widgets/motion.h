#pragma once
#include <string>

#include "ui/element.h"
#include "ui/state/cx.h"
#include "ui/window/scene.h"

namespace zelk::ui {

// Easings: how far a movement is after the share `t` of its time, both from 0 to 1.
float ease_out_quint(float t);
float ease_out_cubic(float t);
float ease_in_out_quad(float t);

// Enters with a short fade from `distance` pixels below its place (above it where negative), once for each
// name.
Element fade_in(Element element, std::string name, float distance);

// A breathing opacity between `lowest` and 1, once in `seconds`.
Element pulse(Element element, std::string name, float lowest, float seconds = 1.4f);

// What comes and goes sideways, as a panel at the edge. Its owner keeps it, and draws as much as shows.
class Slide {
public:
    explicit Slide(bool is_open) : open_(is_open) {}
    bool is_open() const { return open_; }
    void open(bool wanted);
    // From 0 to 1, in this frame; asks for the next one while it moves.
    float share(const Context& cx);

private:
    bool open_;
    float from_ = -1;  // what showed when it set off; below 0: it rests
    float shown_ = 0;
    std::optional<Moment> began_;
};

}  // namespace zelk::ui
