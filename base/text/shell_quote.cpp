#include "base/text/shell_quote.h"

#include <algorithm>

#include "base/text/ascii.h"

namespace zelk {

static bool is_plain(char c) { return is_letter_or_digit(c) || c == '.' || c == '_' || c == '-' || c == '/'; }

std::string shell_quote(std::string_view text) {
    if (!text.empty() && std::ranges::all_of(text, is_plain)) return std::string(text);
    std::string word = "'";
    for (char c : text) {
        if (c == '\'') {
            word += "'\\''";
        } else {
            word += c;
        }
    }
    return word + "'";
}

std::string shell_join(const std::vector<std::string>& words) {
    std::string line;
    for (const std::string& word : words) {
        if (&word != words.data()) line += ' ';
        line += shell_quote(word);
    }
    return line;
}

}  // namespace zelk
