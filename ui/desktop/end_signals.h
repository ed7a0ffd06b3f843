#pragma once
#include <functional>
#include <memory>

namespace zelk::ui {

// A logout, a `kill`, Ctrl-C: `ends` runs on the thread of the windows, so that the application ends as it
// always does. A second signal ends the process at once, as before. For as long as the answer is kept.
std::shared_ptr<void> on_end_signals(std::function<void()> ends);

}  // namespace zelk::ui
