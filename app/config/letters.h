#pragma once
#include <string>
#include <string_view>

#include "base/text/characters.h"
#include "base/text/letters.h"

namespace zelk::app {

inline std::string lower_case(std::string_view text) { return lower_letters(text); }
inline std::string upper_case(std::string_view text) { return upper_letters(text); }

bool is_all_letters(std::string_view text);

}  // namespace zelk::app
