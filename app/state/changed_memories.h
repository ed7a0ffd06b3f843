#pragma once
#include <functional>

#include "app/state/app_state.h"

// An engine is told at its start what is remembered. What becomes of those that run when that changes.
namespace zelk::app {

// A person changed it: each open task gets a new engine with its next message, if it would hear anything new.
void note_memory_changed(App& app);
// The agent changed it, which needs no telling: a new engine would cost the provider's cache. Only tasks that
// haven't begun get one, a moment after the last of several changes.
void renew_untold_tasks(App& app);

// The same for what other windows and `zelk memory` have changed since, and by whom.
void hear_of_memories(App& app);

// Whether the thread's engine should go before the next message. Answers so once after each change.
bool must_hear_memories(App& app, const ThreadState& thread);

// Before a turn is asked for: `ask` runs at once, or when another engine has taken the conversation over. It
// stays on the screen meanwhile.
void tell_memories(App& app, ThreadState& thread, std::function<void(App&, ThreadState&)> ask);

}  // namespace zelk::app
