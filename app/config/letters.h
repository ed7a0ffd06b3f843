#pragma once
#include <string>
#include <string_view>

#include "base/text/characters.h"

namespace zelk::app {

// By the rules of Unicode, whatever the script.
std::string lower_case(std::string_view text);
std::string upper_case(std::string_view text);
std::string capitalized(std::string_view text);  // the first letter alone

bool is_all_letters(std::string_view text);

}  // namespace zelk::app
