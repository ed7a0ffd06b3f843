#pragma once
#include <algorithm>
#include <string_view>

#include "base/text/ascii.h"

namespace zelk {

// Whether the text is a name of letters, digits and "_", and of the signs in `also`: it can stand anywhere
// without quotes. As a file's name it leads nowhere else, unless it is "." or "..".
constexpr bool is_plain_name(std::string_view text, size_t most_bytes, std::string_view also = "-") {
    return !text.empty() && text.size() <= most_bytes &&
           std::ranges::all_of(text, [&](char c) { return is_word_byte(c) || also.contains(c); });
}

}  // namespace zelk
