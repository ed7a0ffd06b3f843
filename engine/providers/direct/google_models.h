#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

// The Gemini models that we know, and those that a key may use.
namespace zelk::providers {

std::vector<ModelInfo> known_google_models();  // in the order in which they are offered
ModelInfo google_model(std::string_view id);

// The thinking level that the model's requests carry for that effort; none when it chooses its own.
// UnsupportedGoogleThinkingLevel: it doesn't take that one.
Result<std::optional<std::string_view>> thinking_level(std::string_view model,
                                                       const std::optional<Effort>& effort);

// Where Gemini answers: the build's address, or that of a test. InvalidE2EGeminiBaseUrl.
Result<std::string> gemini_base_url();

// What the key may use, as far as we can drive it. GoogleModelListRefused, …Malformed, …TooLarge,
// …TooManyPages, …Empty, and what the network says.
Result<std::vector<ModelInfo>> fetch_google_models(const Secret& key, const Cancel& cancel);

}  // namespace zelk::providers
