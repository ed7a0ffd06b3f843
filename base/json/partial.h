#pragma once
#include <optional>
#include <string_view>

namespace zelk::json {

// The text of that member, of a JSON text that is still coming: nothing before its closing quote is there,
// nor where it is empty or has escapes. `max_depth`: 1 looks at the outermost object alone.
std::optional<std::string_view> partial_string(std::string_view text, std::string_view key,
                                               size_t max_depth = 1);

}  // namespace zelk::json
