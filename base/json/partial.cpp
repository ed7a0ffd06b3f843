/*
 * Finds a string member in the outermost object of a JSON text that may break off anywhere, in a
 * single pass and without building a tree. It tracks the open brackets and whether the next string
 * is a name or a value, and gives up at a bracket that does not match. The result points into the
 * given text.
 */
#include "base/json/partial.h"

#include <array>

namespace zelk::json {

std::optional<std::string_view> partial_string(std::string_view text, std::string_view key) {
    constexpr size_t kMostOpen = 8;
    std::array<char, kMostOpen> open{};
    size_t depth = 0;
    bool at_key = false, wanted = false;  // wanted: the value that follows
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == ' ' || c == '\t' || c == '\n' || c == '\r' || c == ':') continue;
        if (c == ',') {
            at_key = depth > 0 && open[depth - 1] == '{';
            wanted = false;
        } else if (c == '"') {
            const size_t start = i + 1;
            bool escaped = false;
            // The character after a backslash is skipped, so an escaped quote does not end the
            // string.
            for (++i; i < text.size() && text[i] != '"'; ++i)
                if (text[i] == '\\') escaped = ++i > 0;
            if (i >= text.size()) return {};
            const std::string_view string = text.substr(start, i - start);
            if (at_key) {
                // Names are not decoded, so one with escapes never matches.
                wanted = string == key && !escaped && depth == 1;
                at_key = false;
            } else if (wanted) {
                return string.empty() || escaped ? std::nullopt : std::optional(string);
            }
        } else if (c == '{' || c == '[') {
            if (depth == kMostOpen) return {};
            open[depth++] = c;
            at_key = c == '{';
            wanted = false;
        } else if (c == '}' || c == ']') {
            if (depth == 0 || open[--depth] != (c == '}' ? '{' : '[')) return {};
        } else {
            wanted = false;
        }
    }
    return {};
}

}  // namespace zelk::json
