/*
 * Writes whole texts to the standard streams and reads single lines from standard input, giving
 * system failures names that callers can tell apart. Writing and reading both ask has_hung_up
 * whether the terminal is gone.
 */
#include "engine/cli/console.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "base/files/file.h"
#include "base/trace/trace.h"

namespace zelk::cli {
namespace {

Result<void> write_stream(int fd, std::string_view text) {
    auto written = write_all(fd, text);
    if (written) return {};
    trace("core", "writing to descriptor {} failed: {}", fd, written.error().name);
    if (written.error() == "BrokenPipe") return fail("OutputReaderGone");
    if (written.error() == "InputOutput" && has_hung_up(fd)) return fail("TerminalHungUp");
    return fail("OutputWriteFailed");
}

}  // namespace

Result<void> write_out(std::string_view text) { return write_stream(STDOUT_FILENO, text); }
Result<void> write_err(std::string_view text) { return write_stream(STDERR_FILENO, text); }

Result<std::string> read_line(const Cancel& cancel) {
    std::string line;
    for (char c;;) {
        // read would block where a cancel can't reach it, so the wait comes first.
        if (cancel.fd() >= 0) TRY(wait_for_fd(STDIN_FILENO, POLLIN, {}, cancel));
        ssize_t got = ::read(STDIN_FILENO, &c, 1);  // a byte at a time: the rest is for whoever reads next
        if (got < 0 && errno == EINTR) continue;
        // Tested before the other outcomes, because a lost terminal can look like an error or like
        // the end.
        if (got <= 0 && has_hung_up(STDIN_FILENO)) return fail("TerminalHungUp");
        if (got < 0) return fail_errno(errno);
        if (got == 0 && line.empty()) return fail("EndOfStream");
        if (got == 0 || c == '\n') return line;
        // Exactly 65536 bytes still pass if a line feed or the end follows.
        if (line.size() == 65536) return fail("StreamTooLong");
        line += c;
    }
}

bool is_terminal(int fd) { return isatty(fd) == 1; }

bool has_hung_up(int fd) {
    // A terminal that went away answers EIO. A pipe that feeds us and has ended is no loss.
    bool terminal = isatty(fd) == 1 || errno == EIO;
    if (fd == STDIN_FILENO && !terminal) return false;
    // poll reports these three conditions without being asked, and the zero timeout keeps it from
    // waiting.
    pollfd wait{fd, 0, 0};
    return poll(&wait, 1, 0) > 0 && (wait.revents & (POLLHUP | POLLERR | POLLNVAL)) != 0;
}

}  // namespace zelk::cli
