#pragma once
#include <string>

#include "engine/providers/wire/body.h"

namespace zelk::providers::wire {

// The Chat Completions body for a declared connection.
Result<std::string> write_chat_body(const ModelRequest& request, const BodyOptions& options);

}  // namespace zelk::providers::wire
