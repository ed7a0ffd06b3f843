#pragma once
#include <memory>

#include "engine/providers/provider.h"

namespace zelk::providers {

// Gemini models, with an API key or on the person's Google plan.
std::shared_ptr<Provider> make_google_provider();

}  // namespace zelk::providers
