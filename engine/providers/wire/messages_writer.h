#pragma once
#include <string>

#include "engine/providers/wire/body.h"

namespace zelk::providers::wire {

// The Messages body for a declared connection. A schema is asked for as the one tool that must be called.
Result<std::string> write_messages_body(const ModelRequest& request, const BodyOptions& options);

}  // namespace zelk::providers::wire
