#pragma once
#include <cstdint>
#include <string>
#include <string_view>

// How models, their makers and what they cost are shown.
namespace zelk::app {

std::string model_display_name(std::string_view id);  // "openai/gpt-4o-mini" reads "GPT-4o Mini"

// The carried icon of whoever made the model ("providers/claude"), or of who serves it where that says more;
// empty: none is known.
std::string maker_icon(std::string_view provider, std::string_view model);

std::string format_cost(double dollars);    // "$1.50", "<$0.01"
std::string format_count(uint64_t number);  // "999", "1.5K", "2M"

}  // namespace zelk::app
