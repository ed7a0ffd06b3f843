/*
 * Tells whether a character ends a word: ASCII by is_word_byte, others by a few fixed blanks and a
 * table of ranges.
 */
#include "base/text/punctuation.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "base/text/ascii.h"
#include "base/text/letters.h"

namespace zelk {
namespace {

struct CharacterRange {
    uint32_t first, last;
};
#include "base/text/punctuation_table.inc"

}  // namespace

bool ends_word(char32_t c) {
    if (c < 0x80) {
        return !is_word_byte(c);
    }
    if (c < 0xa0 || is_any_white_space(c) || c == 0x200b || c == 0xfeff) return true;
    // The first range whose last character isn't below c is the only one that can hold it, if the
    // ranges are sorted and don't overlap.
    const CharacterRange* range = std::ranges::lower_bound(kPunctuation, c, {}, &CharacterRange::last);
    return range != std::end(kPunctuation) && c >= range->first;
}

}  // namespace zelk
