#pragma once
#include <optional>
#include <string_view>

namespace zelk {

// The character that "&name;" stands for in Markdown and HTML, also by its number ("#8212", "#x2014"). None
// for unknown names and for control characters.
std::optional<char32_t> named_character(std::string_view name);

}  // namespace zelk
