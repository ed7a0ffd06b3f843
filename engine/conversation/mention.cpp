/*
 * Reads one file mention out of a prompt, starting at a given @. What stands before the @ decides
 * whether it counts at all; then a quoted path runs to its closing quote and a plain one to the
 * next blank.
 */
#include "engine/conversation/mention.h"

#include <algorithm>

namespace zelk::conversation {
namespace {

using std::string_view;

constexpr string_view kPunctuation = "!,.:;?)]}>\"'`";

bool may_precede(char c) { return string_view("\t\n\r \"'(<[`{").contains(c); }

// The backslash takes what follows it.
size_t find_unescaped(string_view text, size_t at, string_view signs) {
    while (at < text.size() && !signs.contains(text[at])) at += text[at] == '\\' ? 2 : 1;
    // A backslash as the last character makes the step of 2 overshoot the text by one.
    return std::min(at, text.size());
}

// Nothing at all following counts as well, so a mention at the end of the text ends its word.
bool only_punctuation_follows(string_view text, size_t at) {
    size_t end = std::min(text.find_first_of(kPromptBlanks, at), text.size());
    return text.substr(at, end - at).find_first_not_of(kPunctuation) == string_view::npos;
}

}  // namespace

std::optional<Mention> read_mention(string_view text, size_t at) {
    if (at >= text.size() || text[at] != '@' || (at > 0 && !may_precede(text[at - 1]))) return std::nullopt;
    Mention mention{.start = at, .end = at + 1, .path = at + 1, .ends_word = true};
    if (mention.path < text.size() && text[mention.path] == '"') {
        mention.quoted = true;
        mention.path++;
        size_t end = find_unescaped(text, mention.path, "\"");
        mention.closed = end < text.size();
        // Without its end it goes to the end of the line.
        if (!mention.closed) end = std::min(text.find_first_of("\t\r\n", mention.path), text.size());
        // The closing quote belongs to the mention: in @"a b" the path starts at 2, the quote
        // stands at 5 and end is 6.
        mention.end = end + mention.closed;
        mention.ends_word = !mention.closed || only_punctuation_follows(text, mention.end);
    } else {
        mention.end = find_unescaped(text, mention.path, kPromptBlanks);
    }
    return mention;
}

}  // namespace zelk::conversation
