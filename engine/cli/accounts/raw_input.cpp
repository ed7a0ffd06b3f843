/*
 * Switches standard input to raw mode on construction and puts the earlier terminal settings back
 * on destruction, if the switch had worked.
 */
#include "engine/cli/accounts/raw_input.h"

#include <unistd.h>

namespace zelk::cli {

RawInput::RawInput(Earlier earlier) : earlier_(earlier) {
    if (::tcgetattr(STDIN_FILENO, &before_) != 0) return;
    termios raw = before_;
    raw.c_iflag &= ~tcflag_t(BRKINT | INPCK | ISTRIP | ICRNL | IXON | IXOFF);
    raw.c_cflag |= CS8;
    raw.c_lflag &= ~tcflag_t(ECHO | ICANON | ISIG | IEXTEN);
    // A read waits without a time limit until at least one byte is there.
    raw.c_cc[VMIN] = 1;
    raw.c_cc[VTIME] = 0;
    changed_ = ::tcsetattr(STDIN_FILENO, earlier == Earlier::drop ? TCSAFLUSH : TCSANOW, &raw) == 0;
}

RawInput::~RawInput() {
    // TCSADRAIN leaves unread keys to the next reader, while TCSAFLUSH discards them.
    if (changed_) ::tcsetattr(STDIN_FILENO, earlier_ == Earlier::drop ? TCSAFLUSH : TCSADRAIN, &before_);
}

}  // namespace zelk::cli
