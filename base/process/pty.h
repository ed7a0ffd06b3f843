#pragma once
#include <string>

#include "base/error.h"
#include "base/files/fd.h"

namespace zelk {

// A terminal without a window. What programs write there is read from `master`, what is written to `master`
// they read as typed. Start one there by Command::terminal.
struct Pty {
    Fd master;         // for poll(2), never blocks; after the last program has gone, reading is an error
    Fd slave;          // while somebody has it open, the terminal stays as programs left it
    std::string path;  // of the slave
};
Result<Pty> open_pty(int columns, int rows);  // PtyUnavailable, ResizeFailed

// Programs are told. To either side. ResizeFailed.
Result<void> resize_pty(int fd, int columns, int rows);

}  // namespace zelk
