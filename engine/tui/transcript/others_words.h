#pragma once
#include <optional>

#include "engine/tui/transcript/block.h"

namespace zelk::tui {

// What stands on the person's side of a conversation is theirs, or an agent's: that is told as such.
Block::Content words_of(const UserContent& content);

// The same for what came while a turn ran. Nothing: zelk wrote it for the model alone.
std::optional<Block::Content> words_of(const SteeringEntry& stored);

}  // namespace zelk::tui
