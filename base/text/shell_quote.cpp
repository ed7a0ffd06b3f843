#include "base/text/shell_quote.h"

#include <algorithm>

namespace zelk {

static bool is_plain(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' ||
           c == '_' || c == '-' || c == '/';
}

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
