#pragma once
#include <sys/types.h>

#include <cstdint>

#include "base/error.h"

namespace zelk {

// What happens to a child that still runs when this process ends.
enum class AtExit : uint8_t {
    kill_group = 1,
    kill_process,
    signal_usr1,  // it ends its own children itself
    leave         // it outlives us
};

// For the way out of the process: ends every running child, and lets no new one start.
void end_live_children();

// The same for a signal handler: waits for nothing.
void kill_live_children();

// From here on, SIGINT, SIGTERM and SIGHUP end the children too before they end this process. Handlers that
// someone installed, and signals that are ignored, stay as they are.
void end_children_on_signals();

// Ends this process by that signal, so that whoever started it sees which.
[[noreturn]] void die_by_signal(int signal);

// A child's place in the table of live children, which a signal handler can read. Free again when this goes:
// that must come before the child is reaped, so that a number that was given out anew is never signalled.
class LiveChild {
public:
    // Cancelled on the way out of the process, TooManyChildren when all places are taken.
    static Result<LiveChild> claim();
    LiveChild() = default;
    LiveChild(LiveChild&& other) noexcept;
    LiveChild& operator=(LiveChild&& other) noexcept;
    ~LiveChild() { release(); }

    void started(pid_t pid, AtExit at_exit);  // ends it at once when we are on the way out
    void release();

private:
    int slot_ = -1;
};

}  // namespace zelk
