#pragma once
#include <string>
#include <string_view>

#include "engine/providers/provider.h"

namespace zelk::agent {

// A title of a few words for a conversation, by a model: from the message that begins it, or from its latest
// ones. Takes fifteen seconds at the most. The errors of the provider; NoTitle when the answer holds none.
struct TitleRequest {
    ModelChoice model;  // of the session: its provider has a small model for this, or it is asked itself
    std::string text;
    bool latest{};
};
Result<std::string> suggest_title(providers::Provider& provider, const config::Settings& settings,
                                  const TitleRequest& request, const Cancel& cancel);

// What a model's answer says as one plain line; empty when it says nothing.
std::string clean_title(std::string_view answer);

}  // namespace zelk::agent
