#pragma once
#include <string>

#include "engine/providers/wire/body.h"

namespace zelk::providers::wire {

// At the end of each block up to which the provider is to keep the conversation in its cache.
inline constexpr std::string_view kCacheMark = R"(,"cache_control":{"type":"ephemeral"})";

// The Messages body for a declared connection. A schema is asked for as the one tool that must be called.
// With `cache` it has three marks: a fourth, which is the most, stays for the connection's own fields.
Result<std::string> write_messages_body(const ModelRequest& request, const BodyOptions& options);

}  // namespace zelk::providers::wire
