#pragma once
#include <string>
#include <string_view>

#include "app/state/thread_state.h"

// From what people type, or chose once, to a value that an option has. Empty: none. The loose way finds
// "anthropic/sonnet-5" for "sonnet".
namespace zelk::app {

std::string match_exactly(const ConfigOption& option, std::string_view wish);  // but for the case of letters
std::string match_loosely(const ConfigOption& option, std::string_view wish);
const ConfigOption* find_fast_option(const std::vector<ConfigOption>& options);

// What the engines themselves keep for later sessions: a terminal may have changed it since.
bool is_kept_by_engines(const ConfigOption& option);

// `only_here`: later sessions don't begin with it.
std::string set_option_params(std::string_view session, std::string_view option, std::string_view value,
                              bool only_here = false);

}  // namespace zelk::app
