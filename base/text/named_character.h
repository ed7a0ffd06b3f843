#pragma once
#include <string>
#include <string_view>

namespace zelk {

// What "&name;" stands for in HTML: a character, sometimes two. Empty for unknown names.
std::string_view named_character(std::string_view name);
inline constexpr size_t kLongestCharacterName = 31;

// The same in Markdown, which also knows characters by number ("#8212", "#x2014") and leaves control
// characters as they are typed.
std::string character_reference(std::string_view name);

}  // namespace zelk
