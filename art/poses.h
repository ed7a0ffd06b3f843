#pragma once
#include <span>
#include <string_view>

#include "art/figure.h"

// Every character in every mood, as a pose for each moment of its loop.
namespace zelk::art {

struct Animation {
    std::string_view name;  // of the pack
    Fur fur;
    std::span<const Thing> things;
    int frames, fps, size;                      // in pixels, each way
    Pose (*pose)(double time, double seconds);  // time: 0 to 1, then from the beginning
};
std::span<const Animation> animations();

}  // namespace zelk::art
