#pragma once
#include <chrono>

namespace zelk::app {

// How long a prompt waits at most for its folder's files to be saved. Of the UI thread; only tests change it.
extern std::chrono::milliseconds longest_save;

}  // namespace zelk::app
