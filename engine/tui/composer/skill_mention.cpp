/*
 * Cuts the name behind a $ out of a text, as a view into that text; a $ with nothing fitting
 * behind it gives an empty name.
 */
#include "engine/tui/composer/skill_mention.h"

#include <algorithm>

#include "base/text/ascii.h"

namespace zelk::tui {

std::optional<std::string_view> skill_query(std::string_view text, size_t at) {
    if (at >= text.size() || text[at] != '$') return std::nullopt;
    text.remove_prefix(std::min(at + 1, text.size()));
    auto belongs = [](char c) {
        // The top bit is set in the bytes of characters outside ASCII, so these belong to a name.
        return is_letter_or_digit(c) || std::string_view("-._:").contains(c) || (c & 0x80);
    };
    return text.substr(0, static_cast<size_t>(std::ranges::find_if_not(text, belongs) - text.begin()));
}

}  // namespace zelk::tui
