#pragma once
#include <optional>
#include <string_view>

namespace zelk::json {

// The text of that member of an object whose JSON is still coming: nothing before its closing quote is there,
// nor where it is empty or has escapes.
std::optional<std::string_view> partial_string(std::string_view text, std::string_view key);

}  // namespace zelk::json
