#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"

// The standard streams of a command.
namespace zelk::cli {

// The whole text. OutputReaderGone when nobody reads it any more, TerminalHungUp when the terminal went away,
// OutputWriteFailed for the rest.
Result<void> write_out(std::string_view text);
Result<void> write_err(std::string_view text);

// The next line of standard input without its line feed; the last one may have none. EndOfStream after that,
// TerminalHungUp when the terminal went away, StreamTooLong beyond 65536 bytes. Nothing after the line is
// taken from the stream.
Result<std::string> read_line(const Cancel& cancel = Cancel::never());  // also Cancelled

bool is_terminal(int fd);
bool has_hung_up(int fd);  // the terminal or the pipe's reader behind it

}  // namespace zelk::cli
