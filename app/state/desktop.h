#pragma once
#include "base/process/child.h"

// What the desktop does for us, by its own helper programs. One that is missing does
// nothing; none is waited for.
namespace zelk::app {

void play_completion_sound();  // the person's own sounds/done.wav in the state folder, else ours
void play_question_sound();

// The machine neither idles nor sleeps while this child runs; it ends with us.
Result<Child> keep_awake();

}  // namespace zelk::app
