#pragma once
#include "app/state/submit.h"

namespace zelk::app {

// Whether the next new task is to work in a worktree of its own, as far as its folder allows one.
bool wants_new_worktree(const App& app);

// Makes a worktree of the thread's folder, opens a task there with the thread's choices, and begins it with
// the message. When that fails, the message is back in the composer, and the worktree gone.
void open_task_in_new_worktree(App& app, const ThreadState& origin, Message message);

// After the first turn: the task is kept from now on.
void note_first_turn(App& app, const ThreadState& thread);

}  // namespace zelk::app
