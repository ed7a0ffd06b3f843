#pragma once
#include <string>
#include <vector>

namespace zelk::cli {

// `zelk remote-serve`: lets a phone drive this computer, with no window open, until it is interrupted.
int run_remote_serve(const std::vector<std::string>& words);

}  // namespace zelk::cli
