#pragma once
#include <sys/types.h>

#include <functional>

namespace zelk::test {

// Whether it comes true. A busy machine gets a minute for it.
bool until(const std::function<bool()>& condition);

// The same of a process that is about to end. One that was killed is there for a moment yet, and for good
// where nobody reaps it.
bool ends(pid_t pid);

}  // namespace zelk::test
