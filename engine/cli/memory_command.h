#pragma once
#include <string>
#include <vector>

namespace zelk::cli {

// `zelk memory`: what is kept for later tasks, without a window. Answers the exit status.
int run_memory(const std::vector<std::string>& words);  // after "memory"

}  // namespace zelk::cli
