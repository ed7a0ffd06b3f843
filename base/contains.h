#pragma once
#include <algorithm>
#include <functional>
#include <utility>

namespace zelk {

// std::ranges::contains, which GCC 12 doesn't have yet.
template <typename List, typename T, typename Projection = std::identity>
constexpr bool contains(const List& list, const T& value, Projection projection = {}) {
    return std::ranges::find(list, value, std::move(projection)) != std::ranges::end(list);
}

}  // namespace zelk
