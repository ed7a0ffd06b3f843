#pragma once
#include <optional>
#include <string_view>

namespace zelk::tui {

// What is written of a skill's name: $rev, or $mod:review. Nothing when no $ stands there.
std::optional<std::string_view> skill_query(std::string_view text, size_t at);

}  // namespace zelk::tui
