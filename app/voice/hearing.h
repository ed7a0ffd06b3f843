#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/sync/cancel.h"
#include "base/text/interface_language.h"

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
// if anything did.
Phrase hear(const Hearing& hearing);

}  // namespace zelk::app
