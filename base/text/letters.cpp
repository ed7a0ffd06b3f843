/*
 * Changes case, classifies characters and trims text by decoding UTF-8 one character at a time.
 * ASCII case is handled directly, the rest by the C library's wide functions with one fixed
 * locale, so the locale of the process has no influence. Bytes that don't decode are copied as
 * they are by a change of case, and end a trim.
 */
#include "base/text/letters.h"

#include <wctype.h>

#include <clocale>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

locale_t unicode() {
    static const locale_t rules = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return rules;  // null where the system lacks it: ASCII is all that is known then
}

// Maps one character to one, so "ß", whose capital form is two letters, stays. The length in bytes
// may still change, which makes the reserved size only an estimate.
std::string change_case(std::string_view text, bool upper) {
    std::string changed;
    changed.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        const char c = text[at];
        if (static_cast<unsigned char>(c) < 0x80) {
            const bool other = upper ? c >= 'a' && c <= 'z' : c >= 'A' && c <= 'Z';
            // Small and capital ASCII letters differ in this bit alone: 'a' is 0x61, 'A' is 0x41.
            changed += static_cast<char>(other ? c ^ 0x20 : c);
            ++at;
            continue;
        }
        const Utf8Step step = utf8_step(text, at);
        const auto letter = static_cast<wint_t>(step.character);
        if (step.valid && unicode())
            append_utf8(changed, static_cast<char32_t>(upper ? ::towupper_l(letter, unicode())
                                                             : ::towlower_l(letter, unicode())));
        else
            changed.append(text, at, step.size);
        // The loop relies on a size of at least 1, for invalid bytes too.
        at += step.size;
    }
    return changed;
}

}  // namespace

bool is_word_character(char32_t c) {
    if (c < 0x80) return is_letter_or_digit(c);
    return unicode() && ::iswalnum_l(static_cast<wint_t>(c), unicode());
}

bool is_any_white_space(char32_t c) {
    return is_white_space(c) || c == 0x85 || c == 0xa0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200a) ||
           c == 0x2028 || c == 0x2029 || c == 0x202f || c == 0x205f || c == 0x3000;
}

std::string lower_letters(std::string_view text) { return change_case(text, false); }
std::string upper_letters(std::string_view text) { return change_case(text, true); }

// Letters after the first keep their case: "aBC" becomes "ABC".
std::string capitalized(std::string_view text) {
    const size_t first = text.empty() ? 0 : utf8_step(text).size;
    return upper_letters(text.substr(0, first)) + std::string(text.substr(first));
}

std::string_view trim_white_space(std::string_view text) {
    while (!text.empty()) {
        const Utf8Step first = utf8_step(text);
        if (!first.valid || !is_any_white_space(first.character)) break;
        text.remove_prefix(first.size);
    }
    while (!text.empty()) {
        // Goes back over continuation bytes (10xxxxxx) to the start of the last character, two
        // bytes for U+3000.
        size_t at = text.size() - 1;
        while (at > 0 && (static_cast<unsigned char>(text[at]) & 0xc0) == 0x80) --at;
        const Utf8Step last = utf8_step(text, at);
        // The character has to end exactly where the text does; otherwise stray continuation bytes
        // follow it, and cutting its size would remove the wrong bytes.
        if (!last.valid || at + last.size != text.size() || !is_any_white_space(last.character)) break;
        text.remove_suffix(last.size);
    }
    return text;
}

}  // namespace zelk
