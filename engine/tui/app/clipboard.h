#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::tui {

// Whether there is a desktop here whose clipboard a program can reach. Else the terminal is asked, which may
// be at the other end of a connection.
bool has_desktop_clipboard();

// Whether a program takes what is copied: the desktop's, or tmux, which as it comes passes on nothing that
// programs in it ask of the terminal's clipboard.
bool has_copying_program();

// Gives the text to it; waits two seconds at most for each.
bool copy_by_program(std::string_view text, const Cancel& cancel);

// What is on it, as PNG or as text; empty when it has nothing of the kind. ReadTimedOut after two seconds,
// ReadTooLarge, ReadFailed.
enum class ClipboardKind { image, text };
Result<std::string> read_desktop_clipboard(ClipboardKind kind, const Cancel& cancel);

}  // namespace zelk::tui
