#include "engine/tui/composer/mention.h"

#include <algorithm>

#include "base/text/ascii.h"

namespace zelk::tui {
namespace {

using std::string_view;

constexpr string_view kPunctuation = "!,.:;?)]}>\"'`";

bool may_precede(char c) { return string_view("\t\n\r \"'(<[`{").contains(c); }

// The backslash takes what follows it.
size_t find_unescaped(string_view text, size_t at, string_view signs) {
    while (at < text.size() && !signs.contains(text[at])) at += text[at] == '\\' ? 2 : 1;
    return std::min(at, text.size());
}

bool only_punctuation_follows(string_view text, size_t at) {
    size_t end = std::min(text.find_first_of(kPromptBlanks, at), text.size());
    return text.substr(at, end - at).find_first_not_of(kPunctuation) == string_view::npos;
}

std::string unescaped(string_view text) {
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\\' && i + 1 < text.size()) ++i;
        out += text[i];
    }
    return out;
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
        mention.end = end + mention.closed;
        mention.ends_word = !mention.closed || only_punctuation_follows(text, mention.end);
    } else {
        mention.end = find_unescaped(text, mention.path, kPromptBlanks);
    }
    return mention;
}

std::optional<MentionQuery> mention_at(string_view text, size_t cursor) {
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
        return MentionQuery{*mention, mention->quoted ? unescaped(typed) : std::string(typed)};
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
