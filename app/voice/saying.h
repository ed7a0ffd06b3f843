#pragma once
#include <string>

#include "base/sync/cancel.h"

namespace zelk::app {

// Says it aloud, by the models or the desktop's own voice; returns when that is over.
void say(const std::string& text, const Cancel& stop);

// Whether something is being said, or its echo may still be on its way to the microphone.
bool speech_is_about();

}  // namespace zelk::app
