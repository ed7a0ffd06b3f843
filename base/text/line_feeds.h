#pragma once
#include <algorithm>
#include <string_view>

namespace zelk {

// How many line feeds stand at the end, after a text that has `before` of them there. Two make a blank line:
// more don't count, nor do carriage returns among them.
inline size_t line_feeds_at_end(std::string_view text, size_t before) {
    const size_t last = text.find_last_not_of("\r\n");
    const auto more = static_cast<size_t>(std::ranges::count(text.substr(last + 1), '\n'));
    return std::min<size_t>(2, last == text.npos ? before + more : more);
}

}  // namespace zelk
