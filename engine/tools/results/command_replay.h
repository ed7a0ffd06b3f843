#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::tools {

// "zelk-command-replay-….bin": all that a command printed, in the order in which it came.
bool is_command_replay(std::string_view handle);

// Its text for a model: each run of one stream as "[stdout]\n…\n[/stdout]\n", control bytes as escapes.
// InvalidReplayHeader, TruncatedReplayFrame, InvalidReplayStream, EmptyReplayFrame, ReplayFrameTooLarge.
Result<std::vector<std::string>> replay_blocks(std::string_view replay);

}  // namespace zelk::tools
