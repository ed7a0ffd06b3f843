#pragma once
#include <string>
#include <vector>

#include "art/figure.h"

// Every character in every mood, as a pose for each moment of its loop.
namespace zelk::art {

struct Animation {
    std::string name;  // of the pack
    Fur fur;
    std::vector<Thing> things;
    Thing worn;             // it alone, to be laid over a fur in this pose; null: the whole figure
    int frames, fps, size;  // in pixels, each way
    Pose (*pose)(double time, double seconds);  // time: 0 to 1, then from the beginning
};
const std::vector<Animation>& animations();

}  // namespace zelk::art
