#pragma once
#include <cstddef>
#include <functional>

namespace zelk {

// Calls f(0) to f(count - 1), each on a thread of its own, and waits for all of them: for what mostly waits,
// as requests and programs do. Where no thread can be started, the caller's does it.
void at_once(size_t count, const char* name, const std::function<void(size_t)>& f);

}  // namespace zelk
