/*
 * Finds the path mention that the cursor stands in and writes paths as mentions: read_mention
 * parses each candidate, and escapes are undone only in quoted ones, the form in which
 * mention_text adds backslashes.
 */
#include "engine/tui/composer/mention.h"

#include <algorithm>

#include "base/text/ascii.h"

namespace zelk::tui {
namespace {

using std::string_view;

}  // namespace

std::string without_escapes(string_view text) {
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        // Whatever follows a backslash is kept, a second backslash too; a lone one at the end has
        // nothing to escape and stays.
        if (text[i] == '\\' && i + 1 < text.size()) ++i;
        out += text[i];
    }
    return out;
}

std::optional<MentionQuery> mention_at(string_view text, size_t cursor) {
    // With no further @, find gives npos, which is below no cursor, so the loop ends. An @ right
    // at the cursor doesn't count either.
    for (size_t at = 0; (at = text.find('@', at)) < cursor;) {
        auto mention = read_mention(text, at);
        if (!mention) {
            ++at;
            continue;
        }
        if (mention->end < cursor) {
            at = mention->end;
            continue;
        }
        if (cursor < mention->path || !mention->ends_word) return std::nullopt;
        if (mention->closed && cursor == mention->end) return std::nullopt;
        string_view typed = text.substr(mention->path, cursor - mention->path);
        return MentionQuery{*mention, mention->quoted ? without_escapes(typed) : std::string(typed)};
    }
    return std::nullopt;
}

std::string mention_text(string_view path, bool open_folder) {
    auto is_plain = [](char c) { return is_letter_or_digit(c) || string_view("-./_~").contains(c); };
    // A full stop at the end would be taken for the sentence's.
    if (std::ranges::all_of(path, is_plain) && !path.ends_with('.')) return "@" + std::string(path);
    std::string text = "@\"";
    for (char c : path) {
        if (c == '"' || c == '\\') text += '\\';
        text += c;
    }
    if (!open_folder) text += '"';
    return text;
}

}  // namespace zelk::tui
