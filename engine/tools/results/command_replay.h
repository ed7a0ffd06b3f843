#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::tools {

// "zelk-command-replay-….bin": all that a command printed, in the order in which it came.
bool is_command_replay(std::string_view handle);

// Its text for a model, piece by piece, as it may be huge: each run of one stream as
// "[stdout]\n…\n[/stdout]\n", control bytes as escapes. InvalidReplayHeader, TruncatedReplayFrame,
// InvalidReplayStream, EmptyReplayFrame, ReplayFrameTooLarge.
Result<void> read_replay(int file, const std::function<void(std::string_view)>& receive);

}  // namespace zelk::tools
