#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "background/import/context_blocks.h"

// What a thread is called, from what was asked for: no model is needed for that.
namespace zelk::app {

std::string title_from_message(std::string_view message);  // never empty
// Where the message says nothing ("hi"), the first sentence of the answer may.
std::string title_from_exchange(std::string_view message, std::string_view reply);

bool is_generic_title(std::string_view title);      // says nothing: "New task", "help", ""
bool is_placeholder_title(std::string_view title);  // was never given: "Untitled chat", "<context …"

using background::strip_context_blocks;

// The title to show for a stored session: the one it has, else one made from its first messages. Remembered
// until the session changes.
std::string resolve_thread_title(std::string_view id, std::string_view stored_title, uint64_t updated_ms);

}  // namespace zelk::app
