#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::background {

// Sends a text, a file or both to the bot's owner; what is empty is left out. Errors carry a sentence for
// people.
Result<void> message_owner(std::string_view text, const std::string& file, const Cancel& stop);

}  // namespace zelk::background
