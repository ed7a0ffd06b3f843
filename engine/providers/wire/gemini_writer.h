#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/provider.h"

namespace zelk::providers::wire {

// The body of an interaction with a Gemini model. `thinking_level` stands for the request's effort; without
// one the model chooses. How long the answer gets is its own business, too.
Result<std::string> write_gemini_body(const ModelRequest& request, const ProviderRef& route,
                                      std::optional<std::string_view> thinking_level);

}  // namespace zelk::providers::wire
