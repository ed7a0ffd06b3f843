#pragma once
#include <string_view>

#include "base/text/interface_language.h"

// Answers to the engine's own question, what to do where a limit is reached. A face may do more on them than
// send them back.
namespace zelk::conversation {

inline constexpr std::string_view kSwitchModel = "Switch to another model"_t.english,
                                  kCancelTurn = "Cancel this turn"_t.english;

}  // namespace zelk::conversation
