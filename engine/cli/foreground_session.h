#pragma once
#include <string>
#include <vector>

namespace zelk::cli {

// The process below which a shell command runs; engine/tools/shell/session_protocol.h has the words behind
// its name. Never returns.
[[noreturn]] void run_foreground_session(std::vector<std::string> words);

}  // namespace zelk::cli
