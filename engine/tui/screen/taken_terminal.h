#pragma once
#include <string_view>

#include "base/error.h"

namespace zelk::tui {

// Raw input and the modes that the face wants, and the way back from them, which also works when a signal or
// a crash ends the process. One at a time.
class TakenTerminal {
public:
    // `in` is read, `out` is where a signal handler writes.
    static Result<void> take(int in, int out);
    static bool taken();
    static void take_again();  // after a stop from outside

    // Where the shell goes on when the process ends now: everything from that row (from 0) on is erased.
    static void set_end(int row);
    static void set_alternate(bool shown);  // the alternate screen is shown, with the mouse reported
    static void set_titled();
    static void set_coloured(bool own);              // its text and its background have colours of ours
    static void set_state_told(bool with_progress);  // the terminal shows what the program is doing

    // The modes that take() asks the terminal for, to be written with the first output.
    static std::string_view modes();
    static std::string_view paste_modes(bool with_offers);  // of them those that pastes need
    // Gives everything back. What a signal handler may call; the second call does nothing.
    static void release();
};

}  // namespace zelk::tui
