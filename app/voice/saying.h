#pragma once
#include <cstdint>
#include <string>

#include "base/sync/cancel.h"

namespace zelk::app {

// Says it aloud, by the models or the desktop's own voice; returns when that is over.
void say(const std::string& text, const Cancel& stop);
bool desktop_has_voice();

// Whether what a microphone heard at that moment (`monotonic_ms`) may be our own voice, or its echo.
bool speech_is_about(int64_t moment);

}  // namespace zelk::app
