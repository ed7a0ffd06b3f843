#pragma once
#include <cstddef>
#include <string_view>

// Counted as people do where no script needs more: by code points.
namespace zelk {

size_t count_characters(std::string_view text);
std::string_view first_characters(std::string_view text, size_t most);

}  // namespace zelk
