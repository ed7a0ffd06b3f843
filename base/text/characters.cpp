/*
 * Finds where code points begin in UTF-8: a byte starts one unless it looks like 10xxxxxx.
 */
#include "base/text/characters.h"

#include <algorithm>

namespace zelk {
namespace {

bool starts_character(char byte) { return (byte & 0xc0) != 0x80; }

}  // namespace

size_t count_characters(std::string_view text) {
    return static_cast<size_t>(std::ranges::count_if(text, starts_character));
}

std::string_view first_characters(std::string_view text, size_t most) {
    size_t end = 0;
    // Stops at the start of the character after the last wanted one, so that one keeps its
    // continuation bytes.
    for (; end < text.size(); ++end)
        if (starts_character(text[end]) && most-- == 0) break;
    return text.substr(0, end);
}

}  // namespace zelk
