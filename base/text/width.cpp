/*
 * Measures and cuts text by terminal columns. width_step finds what is drawn as one, using a state
 * machine for emoji of several characters and sorted ranges for single ones. display_width adds up
 * these steps, fit_columns stops where they no longer fit, and fit_words moves that cut back to a
 * blank. Loops over text with escape sequences must look for ESC first and call skip_escape, since
 * width_step would take the rest of a sequence for ordinary text.
 */
#include "base/text/width.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "base/text/display.h"
#include "base/text/plain_run.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

// Both ends are included. The ranges must be sorted and must not overlap, because columns_of
// searches them by halves.
struct WidthRange {
    uint32_t first, last;
    uint8_t columns;
};
// A state's edges are the `edges` entries of kEmojiEdges from `first_edge` on, sorted by
// character. `accepts` says that the characters so far make a whole emoji.
struct EmojiState {
    uint16_t first_edge, edges;
    bool accepts;
};
struct EmojiEdge {
    uint32_t character;
    uint16_t next;
};
#include "base/text/width_tables.inc"

int columns_of(char32_t character) {
    // No table below U+0300: printable characters give true, thus 1, and the control characters 0.
    if (character < 0x300) return character >= 0x20 && (character < 0x7f || character >= 0xa0);
    // Finds the first range that doesn't end before the character. It holds the character only if
    // it also starts early enough; between ranges the width is 1.
    const WidthRange* range = std::ranges::lower_bound(kWidthRanges, character, {}, &WidthRange::last);
    return range != std::end(kWidthRanges) && character >= range->first ? range->columns : 1;
}

// The bytes of the longest emoji of several characters that starts there, 0 when there is none.
size_t emoji_size(std::string_view text, size_t at) {
    size_t longest = 0;
    int state = kEmojiStart;
    for (size_t end = at; end < text.size();) {
        Utf8Step step = utf8_step(text, end);
        if (!step.valid) break;
        const EmojiEdge* first = kEmojiEdges + kEmojiStates[state].first_edge;
        const EmojiEdge* last = first + kEmojiStates[state].edges;
        const EmojiEdge* edge = std::lower_bound(
            first, last, step.character, [](const EmojiEdge& e, char32_t c) { return e.character < c; });
        if (edge == last || edge->character != step.character) break;
        end += step.size;
        state = edge->next;
        // Goes on past a whole emoji, as a longer one may follow. If that breaks off, the last
        // accepted length still holds.
        if (kEmojiStates[state].accepts) longest = end - at;
    }
    return longest;
}

bool is_blank(char c) { return c == ' ' || c == '\t'; }

std::string_view without_last_blanks(std::string_view text) {
    while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
    return text;
}

}  // namespace

WidthStep width_step(std::string_view text, size_t at) {
    if (at >= text.size()) return {};
    unsigned char lead = text[at];
    // An ASCII character starts an emoji only as a keycap, which goes on with a byte that isn't ASCII.
    bool alone = at + 1 == text.size() || static_cast<unsigned char>(text[at + 1]) < 0x80;
    // The bounds take in a few characters between '#' and '0' that make no keycap; they just take
    // the longer way below.
    if (lead < 0x80 && (alone || lead < '#' || lead > '9')) return {1, lead >= 0x20 && lead < 0x7f};
    Utf8Step step = utf8_step(text, at);
    if (!step.valid) return {1, 1};
    // Spares Chinese characters the search through the emoji tables.
    bool ideograph = step.character >= 0x3400 && step.character < 0xa000;
    if (!ideograph) {
        if (size_t size = emoji_size(text, at)) return {size, 2};
    }
    return {step.size, columns_of(step.character)};
}

size_t skip_escape(std::string_view text, size_t at) {
    size_t end = text.size();
    // An ESC as the last byte is a sequence of its own.
    if (at + 1 >= end) return end;
    unsigned char kind = text[at + 1];
    at += 2;
    // Bytes from 0x20 to 0x2f come before one final byte: ESC ( B is three bytes long. If no final
    // byte follows, the sequence ends before whatever stands there.
    if (kind >= 0x20 && kind < 0x30) {
        while (at < end && text[at] >= 0x20 && text[at] < 0x30) at++;
        return at < end && text[at] >= 0x30 && text[at] < 0x7f ? at + 1 : at;
    }
    if (kind == '[') {
        while (at < end && (text[at] < 0x40 || text[at] == 0x7f)) at++;
        // Behind the final byte, as after the m of ESC [ 3 1 m. The minimum matters when the text
        // ends before one came.
        return std::min(at + 1, end);
    }
    if (kind == ']') {
        // Such a sequence ends with BEL or with ESC \. Without either, the whole rest of the text
        // belongs to it.
        for (; at < end; at++) {
            if (text[at] == '\a') return at + 1;
            if (text[at] == '\x1b' && at + 1 < end && text[at + 1] == '\\') return at + 2;
        }
        return end;
    }
    // `at` is already two bytes on, so at - 1 skips the ESC alone and leaves the first byte of a
    // longer character in place.
    return kind < 0x80 ? at : at - 1;  // the text after a stray ESC is still text
}

int display_width(std::string_view text) {
    size_t width = 0;
    for (size_t at = 0; at < text.size();) {
        size_t plain = plain_run(text, at);
        if (plain > 1) {
            // All but the last, which may be the start of a keycap.
            width += plain - 1;
            at += plain - 1;
        }
        if (text[at] == '\x1b') {
            at = skip_escape(text, at);
            continue;
        }
        WidthStep step = width_step(text, at);
        width += step.columns;
        at += step.size;
    }
    // The sum is kept as size_t and capped, so that a huge text can't turn the int negative.
    return static_cast<int>(std::min<size_t>(width, INT32_MAX));
}

std::string_view fit_columns(std::string_view text, int columns) {
    if (columns <= 0) return {};
    size_t fits = 0;
    // True from an escape sequence until the next character that takes a column. Meanwhile `fits`
    // stands still: "ab", ESC [0m, "cd" cut to two columns gives "ab", but to three it keeps the
    // sequence before the c.
    bool escaped = false;
    for (size_t at = 0; at < text.size();) {
        if (text[at] == '\x1b') {
            at = skip_escape(text, at);
            escaped = true;
            continue;
        }
        WidthStep step = width_step(text, at);
        // A character of two columns doesn't fit into one, so the result may be a column short.
        // Marks without a column still pass when `columns` is 0.
        if (step.columns > columns) return text.substr(0, fits);
        columns -= step.columns;
        at += step.size;
        if (step.columns > 0) escaped = false;
        if (!escaped) fits = at;
    }
    return text;
}

std::string_view fit_words(std::string_view text, int columns) {
    std::string_view fits = fit_columns(text, columns);
    if (fits.size() == text.size()) return fits;
    std::string_view cut = fits;
    // A blank right behind the cut means that the last word fits whole. Otherwise "hello world" in
    // 8 columns goes from "hello wo" back to "hello".
    if (!is_blank(text[fits.size()])) {
        size_t blank = fits.find_last_of(" \t");
        // No blank, or one at the very start alone: the word itself is cut, so that something is
        // left on the line.
        if (blank == fits.npos || blank == 0) return fits;
        cut = fits.substr(0, blank);
    }
    std::string_view words = without_last_blanks(cut);
    // With "   abcdef" in 5 columns nothing but blanks stands before the cut; they are kept, as an
    // empty result would bring the caller no further.
    return display_width(words) > 0 ? words : cut;
}

std::string_view unbreakable_start(std::string_view text) {
    static constexpr std::u32string_view kOpening = U"「『【（";
    static constexpr std::u32string_view kClosing = U"!),.:;?]！），．：；？、。」』】";
    size_t end = 0;
    // Opening brackets are gathered until the first other character, which ends the loop. From
    // "「日」、本" it takes "「日", and the loop below adds "」、".
    for (Utf8Step step = utf8_step(text); step.size > 0; step = utf8_step(text, end)) {
        end += step.size;
        if (step.character < 0x80) {
            while (end < text.size() && static_cast<unsigned char>(text[end]) < 0x80) end++;
            break;
        }
        if (!step.valid || kOpening.find(step.character) == kOpening.npos) break;
    }
    for (Utf8Step step = utf8_step(text, end); step.valid; step = utf8_step(text, end)) {
        if (kClosing.find(step.character) == kClosing.npos) break;
        end += step.size;
    }
    return text.substr(0, end);
}

}  // namespace zelk
