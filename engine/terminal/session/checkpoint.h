#pragma once
#include <string>
#include <string_view>

#include "engine/terminal/session/record.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::terminal {

// A terminal's screen at one place of its output: checkpoint-ID-3.bin. From there on the output makes the
// screen as it was last.
std::string checkpoint_name(std::string_view id, uint64_t generation);

// Puts the screen, as store_screen() has it, into the record; the file's text. Nothing, and the record stays,
// where it finds no room.
std::string note_screen(TerminalRecord& record, std::string_view screen);
void forget_screen(TerminalRecord& record, NoScreen why);

// MissingCheckpoint, InvalidCheckpoint, UnsupportedCheckpointSchema, CheckpointTooLarge,
// CheckpointChecksumMismatch, and those of restore_screen().
Result<VtScreen> read_checkpoint(const Folder& state, const TerminalRecord& record);

// The screen as it was after the last output. Where the checkpoint is of no use, all output makes it, if it
// is there from its start. ScreenMissing, ScreenCorrupt, ScreenUnsupported, ScreenRetentionEvicted,
// ScreenRawGap, ScreenResizeUncheckpointed.
Result<VtScreen> recover_screen(const Folder& state, const TerminalRecord& record);

}  // namespace zelk::terminal
