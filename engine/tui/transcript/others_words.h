#pragma once
#include "engine/tui/transcript/block.h"

namespace zelk::tui {

// What stands on the person's side of a conversation is theirs, or an agent's: that is told as such.
Block::Content words_of(const UserContent& content);

}  // namespace zelk::tui
