#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

namespace zelk::ui {

// For each byte of a paragraph how deep it lies in texts of alternating direction: odd levels run
// from right to left. Empty when all of it runs from left to right. Marks that embed or isolate a
// direction are passed over.
std::vector<uint8_t> direction_levels(std::string_view paragraph);

}  // namespace zelk::ui
