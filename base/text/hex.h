#pragma once
#include <string_view>

namespace zelk {

// Whether the text is so many hexadecimal digits, with small letters, as we write them.
constexpr bool is_hex(std::string_view text, size_t digits) {
    return text.size() == digits && text.find_first_not_of("0123456789abcdef") == text.npos;
}

// The same for what others wrote, with either letters.
constexpr bool is_any_hex(std::string_view text, size_t least, size_t most) {
    return text.size() >= least && text.size() <= most &&
           text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

}  // namespace zelk
