#pragma once
#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

namespace zelk::ui {

// For each byte of a paragraph how deep it lies in texts of alternating direction: odd levels run
// from right to left. Empty when all of it runs from left to right. Marks that embed or isolate a
// direction are passed over. What is `isolated`, bytes from and to, has a direction of its own, and the text
// around it sees only that something stands there. A line of `code` runs from left to right whatever word it
// begins with.
std::vector<uint8_t> direction_levels(std::string_view paragraph,
                                      const std::vector<std::pair<size_t, size_t>>& isolated = {},
                                      bool code = false);
// By the word that it begins with.
bool runs_to_left(std::string_view paragraph, const std::vector<std::pair<size_t, size_t>>& isolated = {});

}  // namespace zelk::ui
