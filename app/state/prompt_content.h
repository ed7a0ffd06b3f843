#pragma once
#include <string_view>

#include "app/state/app_state.h"
#include "base/error.h"

namespace zelk::app {

// What is sent for a text with the composer's chips and attachments, and what the transcript shows of it. The
// error's text says which file can't go.
Result<QueuedPrompt> prompt_content(std::string_view text, const DraftParts& draft);

// What the transcript showed of a prompt, from the text that the engine keeps of it.
std::string shown_prompt(std::string_view stored);

bool is_mode_chip(std::string_view word);  // "/plan"

enum class MediaKind { image, video, other };
MediaKind media_kind(std::string_view path);  // by its ending

}  // namespace zelk::app
