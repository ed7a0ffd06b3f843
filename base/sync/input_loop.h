#pragma once
#include <cstdint>

// The terminal's loop must never wait for anything but its own events: typing would freeze. Whatever may
// block says so before; on the loop's thread that is traced, and a test may have it end the process.
namespace zelk {

enum class BlockingWork : uint8_t { process_run, process_spawn, request_open, thread_join, condition_wait };

namespace input_loop {
inline thread_local bool runs_here = false;
void report(BlockingWork work);
}  // namespace input_loop

inline void before_blocking(BlockingWork work) {
    if (input_loop::runs_here) input_loop::report(work);
}

// The calling thread is the loop while this lives.
class InputLoop {
public:
    InputLoop() { input_loop::runs_here = true; }
    ~InputLoop() { input_loop::runs_here = false; }
    InputLoop(const InputLoop&) = delete;
    InputLoop& operator=(const InputLoop&) = delete;
};

}  // namespace zelk
