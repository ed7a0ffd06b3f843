#pragma once
#include <functional>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "base/text/interface_language.h"

namespace zelk::app {

// Makes the folder "voice-env": a Python of its own, its packages, and the two files of the model that
// speaks. What is there already stays. `show` hears of each step, and how much of a file has come, in percent
// (else -1). An error's text is a sentence for people.
Result<void> fetch_voice_models(const std::function<void(Phrase step, int percent)>& show,
                                const Cancel& cancel);

}  // namespace zelk::app
