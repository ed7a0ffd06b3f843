#pragma once
#include <string_view>

// Answers to the engine's own question, what to do where a limit is reached. A face may do more on them than
// send them back.
namespace zelk::conversation {

inline constexpr std::string_view kSwitchModel = "Switch to another model", kCancelTurn = "Cancel this turn";

}  // namespace zelk::conversation
