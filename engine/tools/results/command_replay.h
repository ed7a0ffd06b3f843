#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::tools {

// "zelk-command-replay-….bin": all that a command printed, in the order in which it came.
bool is_command_replay(std::string_view handle);
// Where a model finds it, behind what it was told of the command.
std::string replay_notice(std::string_view handle);

// What it holds, piece by piece, as it may be huge. What the receiver answers: whether it wants more.
// InvalidReplayHeader, TruncatedReplayFrame, InvalidReplayStream, EmptyReplayFrame, ReplayFrameTooLarge.
Result<void> read_replay_frames(int file,
                                const std::function<bool(bool to_stderr, std::string_view)>& receive);

// Its text for a model, piece by piece as well: each run of one stream as
// "[stdout]\n…\n[/stdout]\n", control bytes as escapes. The errors of the above.
Result<void> read_replay(int file, const std::function<void(std::string_view)>& receive);

}  // namespace zelk::tools
