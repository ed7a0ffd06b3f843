#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

// A terminal tape: all that is written to the terminal, with its times, in a file that `zelk replay` plays.
// Who wants one names it by ZELK_RECORD, or sets ZELK_DEBUG_RECORD. One for the process.
namespace zelk::tui::tape {

// Begins one where the environment asks for it. An error only where that may not fail: RecordingStartFailed,
// RecordingAccessDenied, RecordingFileTooBig, RecordingDiskFull, RecordingReadOnly, RecordingPathUnsafe.
Result<void> start(int columns, int rows);
void hand_on();              // the program that takes this process's place goes on with it
std::string take_warning();  // that it records what people type, once; empty: nobody need be told

// A tape that can't be written any more ends; nobody is told. These cost nothing while there is none.
void output(std::string_view bytes);
void input(std::string_view bytes);  // what was typed: only when that is asked for as well
void hide_input(bool hidden);        // it is a secret
void resize(int columns, int rows);
void mark(std::string_view text);

}  // namespace zelk::tui::tape
