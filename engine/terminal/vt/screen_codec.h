#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::terminal {

// A whole screen in bytes, and back: what it shows, what lies under the alternate screen, modes, and a
// sequence that has only begun. Without scrollback.
//
// Nothing is stored of the character sets for frames. Ask first.
bool can_store(const VtScreen& screen);
std::string store_screen(const VtScreen& screen);
// CheckpointTooLarge, UnsupportedEngineRevision, InvalidEngineCheckpoint
Result<VtScreen> restore_screen(std::string_view bytes);

// That a stored screen has.
uint16_t screen_revision(std::string_view bytes);

}  // namespace zelk::terminal
