#pragma once
#include <string_view>

namespace zelk {

// Whether the text starts so; then it goes on behind it.
inline bool take_start(std::string_view& text, std::string_view start) {
    if (!text.starts_with(start)) return false;
    text.remove_prefix(start.size());
    return true;
}

}  // namespace zelk
