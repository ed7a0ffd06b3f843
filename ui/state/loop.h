#pragma once
#include <functional>
#include <optional>

#include "ui/state/task.h"
#include "ui/window/scene.h"

namespace zelk::ui {

// What stands behind `post`, `after` and `run_in_background`: work that waits for the thread of the windows.
// The application opens it, calls it from its event loop, and closes it at its end.
namespace loop {

// `wake` is called from any thread when the loop has something to do: run what was posted, and look anew when
// the next timer is due. With a time given, timers go by that and `pass`, else by the clock.
void open(std::function<void()> wake, std::optional<Moment> stands_at = {});
// What waits never runs; work on other threads is told to stop, and waited for a little.
void close();

void wake();

Moment now();
bool run_posted();                 // what was posted so far; false if that was nothing
void wait(Moment::duration most);  // for tests: until something was posted
bool work_is_out();                // in the background, or its result not yet handled

std::optional<Moment> next_timer();
void run_timers();                 // those that are due
void pass(Moment::duration time);  // moves the time of tests on, from timer to timer

}  // namespace loop
}  // namespace zelk::ui
