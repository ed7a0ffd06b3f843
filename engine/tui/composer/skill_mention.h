#pragma once
#include <optional>
#include <string_view>
#include <vector>

namespace zelk::tui {

// What is written of a skill's name: $rev, or $mod:review. Nothing when no $ stands there. `end`: no further
// than that, where it lies behind the $.
std::optional<std::string_view> skill_query(std::string_view text, size_t at, size_t end = 0);

// The place in the catalogue that a list of places means by its selection, which goes round. Nothing for an
// empty list, or a place that the catalogue has no more.
std::optional<size_t> chosen_skill(const std::vector<size_t>& listed, size_t selection, size_t catalogue);

}  // namespace zelk::tui
