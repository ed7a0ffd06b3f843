#include "base/text/punctuation.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "base/text/ascii.h"

namespace zelk {
namespace {

struct CharacterRange {
    uint32_t first, last;
};
#include "base/text/punctuation_table.inc"

bool is_blank(char32_t c) {
    return c == 0xa0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200b) || c == 0x2028 || c == 0x2029 ||
           c == 0x202f || c == 0x205f || c == 0x3000 || c == 0xfeff;
}

}  // namespace

bool ends_word(char32_t c) {
    if (c < 0x80) {
        return !is_word_byte(c);
    }
    if (c < 0xa0 || is_blank(c)) return true;
    const CharacterRange* range = std::ranges::lower_bound(kPunctuation, c, {}, &CharacterRange::last);
    return range != std::end(kPunctuation) && c >= range->first;
}

}  // namespace zelk
