#pragma once
#include "base/files/fd.h"
#include "engine/tui/app/loop.h"

namespace zelk::tui {

// Ctrl+c on the way out, once the terminal is its person's again. It ends the wait for what still runs, and
// not what has to be saved.
class Impatience {
public:
    explicit Impatience(Loop& loop);
    ~Impatience();
    void listen();
    bool shown() const;

private:
    const Fd told_;
    Waker woken_;
};

}  // namespace zelk::tui
