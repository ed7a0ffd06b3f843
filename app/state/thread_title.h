#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "background/titles/message_title.h"
#include "engine/conversation/context_blocks.h"

namespace zelk::app {

using background::is_generic_title, background::is_placeholder_title, background::title_from_exchange,
    background::title_from_message, conversation::strip_context_blocks;

// The title to show for a stored session: the one it has, else one made from its first messages. Remembered
// until the session changes.
std::string resolve_thread_title(std::string_view id, std::string_view stored_title, uint64_t updated_ms);

}  // namespace zelk::app
