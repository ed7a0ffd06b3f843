/*
 * Cuts, splits, compares and shortens text. The functions that take text apart return views into
 * the caller's text, which has to outlive them, while those that change or shorten it build a new
 * string. Both cutting functions leave it to the UTF-8 helpers to find a character's border, and
 * set aside the marker's bytes before they share out the rest.
 */
#include "base/text/cut.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/utf8.h"

namespace zelk {

std::string_view trim(std::string_view text, std::string_view characters) {
    size_t first = text.find_first_not_of(characters);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(characters) - first + 1);
}

std::string_view without_return(std::string_view line) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// Blanks go before and after the word, so "  a  b " gives "a" and leaves "b". Text of blanks alone
// gives an empty word and becomes empty, which can end a caller's loop.
std::string_view take_word(std::string_view& text) {
    text = trim(text);
    const std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
    text = trim(text.substr(word.size()));
    return word;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    // The last part is added before the return, so empty text gives one empty part and a separator
    // at the end gives an empty part after it.
    for (size_t at = 0;;) {
        size_t end = text.find(separator, at);
        parts.push_back(text.substr(at, end == text.npos ? end : end - at));
        if (end == text.npos) return parts;
        at = end + 1;
    }
}

std::string lower_ascii(std::string_view text) {
    std::string out(text);
    std::ranges::transform(out, out.begin(), small_letter);
    return out;
}

bool equal_ignoring_case(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, small_letter, small_letter);
}

bool starts_ignoring_case(std::string_view text, std::string_view start) {
    return equal_ignoring_case(text.substr(0, start.size()), start);
}

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> words) {
    return contains(words, text);
}

std::string join(const std::vector<std::string>& parts, std::string_view between) {
    std::string out;
    for (const std::string& part : parts) {
        // Compares addresses, not contents: an empty first part still gets a separator after it.
        if (&part != parts.data()) out += between;
        out += part;
    }
    return out;
}

std::string cut_end(std::string_view text, size_t bytes, std::string_view marker) {
    if (text.size() <= bytes) return std::string(text);
    // The marker is shortened first, so the subtraction below can't wrap around when `bytes` is
    // smaller than the marker.
    marker = utf8_prefix(marker, bytes);
    return std::string(utf8_prefix(text, bytes - marker.size())).append(marker);
}

std::string cut_middle(std::string_view text, size_t bytes, std::string_view marker) {
    if (text.size() <= bytes) return std::string(text);
    marker = utf8_prefix(marker, bytes);
    // An odd byte goes to the front: with 6 bytes and "...", 3 are kept, 2 at the start and 1 at
    // the end.
    size_t kept = bytes - marker.size();
    std::string out(utf8_prefix(text, kept - kept / 2));
    return out.append(marker).append(utf8_suffix(text, kept / 2));
}

std::string collapse_white_space(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (char c : trim(text, " \t\r\n\f\v")) {
        if (!is_white_space(c)) {
            out += c;
        } else if (out.back() != ' ') {
            out += ' ';
        }
    }
    return out;
}

size_t estimate_tokens(std::string_view text) {
    size_t tokens = 0, word = 0;
    for (char c : text) {
        // A new token starts at every fourth byte of a word.
        word = is_white_space(c) ? 0 : word + 1;
        tokens += word % 4 == 1;
    }
    return tokens;
}

}  // namespace zelk
