/*
 * Opens a pseudo-terminal through /dev/ptmx: unlocks the slave, asks for its number, opens it by
 * path and sets its size before a program runs there. On failure the descriptors close with the
 * Pty.
 */
#include "base/process/pty.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <termios.h>

#include "base/trace/trace.h"

namespace zelk {

Result<Pty> open_pty(int columns, int rows) {
    Pty pty;
    // O_NOCTTY, here and for the slave, keeps it from becoming our own controlling terminal.
    pty.master = Fd(open("/dev/ptmx", O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
    int locked = 0;
    unsigned number = 0;
    if (!pty.master || ioctl(pty.master.get(), TIOCSPTLCK, &locked) != 0 ||
        ioctl(pty.master.get(), TIOCGPTN, &number) != 0) {
        trace("process", "no terminal to be had: {}", errno);
        return fail("PtyUnavailable");
    }
    pty.path = "/dev/pts/" + std::to_string(number);
    pty.slave = Fd(open(pty.path.c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC));
    if (!pty.slave) return fail("PtyUnavailable");
    // Backspace takes a whole character, not a byte.
    termios how{};
    if (tcgetattr(pty.slave.get(), &how) == 0) {
        how.c_iflag |= IUTF8;
        (void)tcsetattr(pty.slave.get(), TCSANOW, &how);
    }
    TRY(resize_pty(pty.slave.get(), columns, rows));
    return pty;
}

Result<void> resize_pty(int fd, int columns, int rows) {
    winsize size{};
    // Sizes must fit 16 bits: 65616 columns would arrive as 80.
    size.ws_col = static_cast<unsigned short>(columns);
    size.ws_row = static_cast<unsigned short>(rows);
    if (ioctl(fd, TIOCSWINSZ, &size) != 0) return fail("ResizeFailed");
    return {};
}

}  // namespace zelk
