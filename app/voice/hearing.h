#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/sync/cancel.h"

namespace zelk::app {

struct Hearing {
    std::string language;
    bool answers = false;
    // From threads of its own
    std::function<void(float)> level;
    std::function<void(std::string)> heard;
    Cancel stop, finish;  // at once; and when the last words are understood, which `stop` ends too
};
// Listens to the microphone and understands what is said, until it is told to end. Answers what went wrong,
// as a sentence for people, if anything did.
std::string_view hear(const Hearing& hearing);

}  // namespace zelk::app
