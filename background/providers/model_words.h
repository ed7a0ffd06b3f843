#pragma once
#include <string>
#include <string_view>

// How models and their makers are shown.
namespace zelk::background {

std::string model_display_name(std::string_view id);  // "openai/gpt-4o-mini" reads "GPT-4o Mini"
std::string shown_model_name(std::string_view name);  // the same for an id; what somebody named so stays

// The carried icon of whoever made the model ("providers/claude"), or of who serves it where that says more;
// empty: none is known.
std::string maker_icon(std::string_view provider, std::string_view model);

}  // namespace zelk::background
