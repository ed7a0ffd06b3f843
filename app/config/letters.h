/*
 * Declares the test for texts that consist of Unicode letters alone.
 */
#pragma once
#include <string_view>

namespace zelk::app {

// Expects UTF-8. An empty text gives true.
bool is_all_letters(std::string_view text);

}  // namespace zelk::app
