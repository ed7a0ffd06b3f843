#pragma once
#include "base/json/json.h"
#include "engine/conversation/message.h"

namespace zelk::server {

// What a prompt's content blocks and marks say.
struct PromptInput {
    UserContent content;
    Texts files;               // absolute paths of what is attached
    bool continue_recovery{};  // goes on with the turn that broke off, without words of its own
};

// Images get the numbers from `first_image` on. InvalidPromptImage, UnsupportedImageType, ImageTooLarge,
// UnsupportedPromptImage, ImageSnapshotMediaTypeMismatch, PromptImagesTooLarge. Blocks that are none are
// passed over.
Result<PromptInput> read_prompt(json::Value params, uint64_t first_image);

// The texts of a prompt that may hold nothing else; nothing when it does.
std::optional<std::string> read_text_blocks(json::Value prompt);

}  // namespace zelk::server
