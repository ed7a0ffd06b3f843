#pragma once
#include <span>
#include <string_view>

namespace zelk {

// The name that was probably meant by a mistyped word: at most `changes` letters added, left out or changed.
// The first of the nearest wins; empty when none is near.
std::string_view nearest_name(std::string_view word, std::span<const std::string_view> names,
                              size_t changes = 2);

}  // namespace zelk
