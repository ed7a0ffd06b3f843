/*
 * Opens a pseudo-terminal of 24 rows and 80 columns and plays the person at it. `type` writes to
 * our end, and `read_until` gathers what comes out there in `seen_`, which is never emptied, so
 * text from before the call counts too.
 */
#include "tests/terminal.h"

#include <poll.h>
#include <pty.h>
#include <unistd.h>

#include <stdexcept>

#include "base/files/file.h"

namespace zelk::test {

Terminal::Terminal() {
    int ours = -1, program = -1;
    winsize size{24, 80, 0, 0};
    if (::openpty(&ours, &program, nullptr, nullptr, &size) != 0) throw std::runtime_error("no terminal");
    ours_ = Fd(ours);
    program_ = Fd(program);
}

void Terminal::type(std::string_view keys) {
    if (!write_all(ours_.get(), keys)) throw std::runtime_error("the terminal takes no keys");
}

const std::string& Terminal::read_until(std::string_view text) {
    while (!seen_.contains(text)) {
        pollfd wait{ours_.get(), POLLIN, 0};
        char buffer[4096];
        if (::poll(&wait, 1, 60'000) != 1) break;
        ssize_t got = ::read(ours_.get(), buffer, sizeof(buffer));
        // Linux fails this read once nobody has the other end open, so the program's end shows
        // only after `close_program_end`.
        if (got <= 0) break;
        seen_.append(buffer, static_cast<size_t>(got));
    }
    return seen_;
}

}  // namespace zelk::test
