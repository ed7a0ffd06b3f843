/*
 * Turns a line of a message into the words of a title and joins them within a fixed length. A
 * caller strips list markers, then polite openings, has the rest cleaned into words, and gives
 * those to compose_title, perhaps with the prefix of a mode. The strippers return views into the
 * text they were given, so that text must outlive them; cleaned words are copies. Commands are
 * looked up in one table, both for that prefix and for the title of a command that stands alone.
 */
#include "background/titles/title_words.h"

#include <algorithm>
#include <array>
#include <span>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

// Counted in characters, not bytes, with the prefix and the blanks between words.
constexpr size_t kMostCharacters = 48;

// Taken away where a mark follows that ends them: "hey, …".
constexpr std::array<std::string_view, 16> kGreetings{
    "hey zelk", "hi zelk", "hello zelk", "hey there", "hi there", "hey", "hi",   "hello",
    "yo",       "okay",    "ok",         "alr",       "alright",  "so",  "well", "btw"};

// Each with the blank that ends it; the first that fits goes.
constexpr std::string_view kLeadIns =
    "can you please |could you please |would you please |will you please |can you help me to |"
    "could you help me to |would you help me to |can you help me |could you help me |would you help me |"
    "please help me to |please help me |i would like you to |i'd like you to |id like you to |"
    "i want you to |i need you to |i would like to |i'd like to |id like to |i need help with |"
    "i need help to |i need help |i want to |i need to |i'm trying to |im trying to |we need to |"
    "we should |we want to |help me to |help me |go ahead and |make sure to |try to |can you |could you |"
    "would you |will you |let's |lets |let us |please |pls |plz |just |hey zelk |hi zelk |hello zelk |"
    "hey there |hi there |hello there |quick question |one quick thing |hey |hi |hello |yo |alr |"
    "alright |ok |okay |so |well |btw ";

// No title ends with one of these.
constexpr std::array<std::string_view, 27> kWeakEnds{"a",    "an",   "to",   "in",   "on",    "of",    "or",
                                                     "at",   "by",   "as",   "is",   "my",    "for",   "the",
                                                     "and",  "are",  "pls",  "plz",  "our",   "with",  "from",
                                                     "that", "this", "into", "your", "about", "please"};

// `command` is in lower case, as the lookups lower what was typed. `prefix` goes before further
// words, `alone` is the whole title when there are none.
struct Mode {
    std::string_view command, prefix, alone;
};
constexpr std::array<Mode, 5> kModes{{{"site", "Site:", "Build website"},
                                      {"sites", "Site:", "Build website"},
                                      {"plan", "Plan:", "Project plan"},
                                      {"goal", "Goal:", "New goal"},
                                      {"forge", "Forge:", "Forge build"}}};

constexpr std::string_view kBullets[] = {" ", "#", "*", "-", ">", "•"};
constexpr std::string_view kWordEnds[] = {"!", ",", "-", ".", "/", ":", ";", "?", "—"};

// Takes at most one mark and tells whether it did; callers repeat it until it returns false. An
// empty mark would always fit and keep them going for ever.
bool drop_start(std::string_view& text, std::span<const std::string_view> marks) {
    for (std::string_view mark : marks)
        if (take_start(text, mark)) return true;
    return false;
}

bool drop_end(std::string_view& text, std::span<const std::string_view> marks) {
    for (std::string_view mark : marks)
        if (text.ends_with(mark)) return text.remove_suffix(mark.size()), true;
    return false;
}

// "see [the docs](https://…)" reads "see the docs".
std::string without_link_targets(std::string_view text) {
    std::string out;
    for (size_t at = 0; at < text.size(); ++at) {
        size_t end = text[at] == '[' ? text.find(']', at) : text.npos;
        // Only "](" directly after the text, with a ")" somewhere behind it, makes a link.
        // Otherwise the bracket is copied like any other character, so "[draft] plan" stays as it
        // is.
        size_t close =
            end != text.npos && text.substr(end).starts_with("](") ? text.find(')', end) : text.npos;
        if (close == text.npos) {
            out += text[at];
        } else {
            if (out.ends_with('!')) out.pop_back();  // a picture
            out.append(text.substr(at + 1, end - at - 1));
            // On the closing bracket; the loop's own step then goes past it.
            at = close;
        }
    }
    return out;
}

// The words are views into `text` and are good only as long as it lives.
std::vector<std::string_view> words_of(std::string_view text) {
    std::vector<std::string_view> words;
    for (size_t at = 0; (at = text.find_first_not_of(" \t\r\n", at)) != text.npos;) {
        size_t end = std::min(text.find_first_of(" \t\r\n", at), text.size());
        words.push_back(text.substr(at, end - at));
        at = end;
    }
    return words;
}

// Backquotes and stars go wherever they are, underscores only at the ends: "**snake_case_**"
// becomes "snake_case".
std::string without_marks(std::string_view word) {
    std::string plain;
    for (char c : word)
        if (c != '`' && c != '*') plain += c;
    return std::string(trim(plain, "_"));
}

}  // namespace

std::string_view strip_list_markers(std::string_view line) {
    line = trim(line);
    // Starts one above the size so that the first round runs, and ends when a round took nothing.
    // Markers may be nested: "- 12) fix it" loses "- " and then "12)".
    for (size_t before = line.size() + 1; line.size() != before;) {
        before = line.size();
        while (drop_start(line, kBullets)) {}
        size_t digits = 0;
        while (digits < line.size() && is_digit(line[digits])) ++digits;
        // The blank behind the mark keeps "3.5 seconds" whole, and the limit of three digits keeps
        // "2024. Plans". The size is checked first, as digits + 1 is read.
        if (digits >= 1 && digits <= 3 && line.size() > digits + 1 &&
            (line[digits] == '.' || line[digits] == ')') && line[digits + 1] == ' ')
            line = trim(line.substr(digits + 1));
    }
    return line;
}

std::string_view strip_lead_in(std::string_view text) {
    constexpr std::string_view kBetween[] = {"\t", " ", ",", "-", ":", "—"};
    // "Hey, can you please fix it" takes two passes: the greeting with its comma, then "can you
    // please ". The third finds nothing and returns "fix it". More than five openings in a row
    // aren't taken away.
    for (int pass = 0; pass < 5; ++pass) {
        while (drop_start(text, kBetween)) {}
        const std::string lower = lower_ascii(text);
        size_t gone = 0;
        for (std::string_view greeting : kGreetings) {
            // A text that is nothing but the greeting stays, and the character behind the greeting
            // may be read below.
            if (lower.size() <= greeting.size() || !lower.starts_with(greeting)) continue;
            if (std::string_view(",.!:").find(lower[greeting.size()]) == std::string_view::npos) continue;
            gone = greeting.size() + 1;
            break;
        }
        // Greetings are tried before phrases because a phrase ends with a blank: "hey," would not
        // fit "hey ".
        if (gone == 0) {
            // Split once and kept; the pieces point into kLeadIns, which lasts as long as the
            // program. Longer phrases have to stand before those they begin with, or "can you "
            // would leave "help me to" behind.
            static const std::vector<std::string_view> phrases = split(kLeadIns, '|');
            auto phrase =
                std::ranges::find_if(phrases, [&](std::string_view p) { return lower.starts_with(p); });
            if (phrase == phrases.end()) return text;
            gone = phrase->size();
        }
        text.remove_prefix(gone);
        // If only blanks are left, the search gives npos; the limit turns that into an empty text.
        text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    }
    return text;
}

// Looks at the start alone, so a whole line that begins with an address fits too. Capitals in the
// scheme don't.
bool looks_like_url(std::string_view word) {
    word = trim(word, "\"'(),.<>[]");
    return word.starts_with("https://") || word.starts_with("http://") || word.starts_with("www.");
}

bool looks_like_path(std::string_view word) {
    word = trim(word, "\"'(),:;`");
    // Asked before slashes are counted, as an address has two of them already.
    if (word.empty() || looks_like_url(word)) return false;
    for (std::string_view start : {"/", "~/", "./", "../"})
        if (word.starts_with(start)) return true;
    if (word.size() >= 3 && is_letter(word[0]) && word[1] == ':' && (word[2] == '\\' || word[2] == '/'))
        return true;
    // One slash is not enough, or "and/or" would be a path.
    return std::ranges::count(word, '/') >= 2 || std::ranges::count(word, '\\') >= 2;
}

std::string_view path_file_name(std::string_view word) {
    // Slashes at the end go before the last one is searched, so "src/app/" gives "app". Of "/"
    // nothing is left.
    word = trim(word, "\"'(),:;`");
    while (word.ends_with('/') || word.ends_with('\\')) word.remove_suffix(1);
    return word.substr(word.find_last_of("/\\") + 1);
}

std::vector<std::string> clean_title_words(std::string_view text) {
    constexpr size_t kConsidered = 4096;  // of a pasted line that has no end
    // Has to be a variable of its own, since `words` points into it.
    const std::string plain = without_link_targets(utf8_prefix(text, kConsidered));
    const std::vector<std::string_view> words = words_of(plain);
    // A "$" word is named only if nothing else but addresses stands beside it. "$fix-tests" alone
    // gives "fix tests"; in "run $fix-tests now" it is left out.
    const bool has_plain_words = std::ranges::any_of(
        words, [](std::string_view word) { return !word.starts_with('$') && !looks_like_url(word); });
    std::vector<std::string> kept;
    auto keep = [&](std::string word) {
        if (!word.empty()) kept.push_back(std::move(word));
    };
    for (std::string_view word : words) {
        if (looks_like_url(word)) continue;
        if (word.size() > 1 && word[0] == '$') {
            if (has_plain_words) continue;
            // A word of nothing but "$" gives an empty name here, which keep() drops.
            std::string name(word.substr(std::min(word.find_first_not_of('$'), word.size())));
            for (char& c : name)
                if (c == '-' || c == '_') c = ' ';
            keep(std::move(name));
        } else if (word.size() > 1 && word[0] == '@') {
            std::string_view rest = word.substr(1);
            keep(std::string(looks_like_path(rest) ? path_file_name(rest) : trim(rest, "*_`")));
        } else {
            keep(looks_like_path(word) ? std::string(path_file_name(word)) : without_marks(word));
        }
    }
    return kept;
}

std::string compose_title(const std::vector<std::string>& words, std::string_view prefix) {
    std::vector<std::string> title;
    if (!prefix.empty()) title.emplace_back(prefix);
    size_t length = count_characters(prefix);
    for (const std::string& word : words) {
        // The blank before the word counts too: after 40 characters a word of 8 makes 49, one too
        // many, and ends the title.
        length += count_characters(word) + (title.empty() ? 0 : 1);
        if (length > kMostCharacters) {
            // Words aren't cut, except a first one that is too long by itself. Behind a prefix
            // even that one is dropped, and the prefix stands alone.
            if (title.empty()) title.emplace_back(first_characters(word, kMostCharacters));
            break;
        }
        title.push_back(word);
    }
    // "fix the bug in the" loses "the" and "in". At least two entries stay, and the prefix counts
    // as one. Marks at a word's end are overlooked, so "the," goes as well.
    while (title.size() > 2) {
        std::string_view last = title.back();
        last = last.substr(0, last.find_last_not_of("!,-.:;?") + 1);
        if (last.empty() || !contains(kWeakEnds, lower_ascii(last))) break;
        title.pop_back();
    }
    const std::string joined = join(title, " ");
    std::string_view text = joined;
    // Done after the weak words, whose removal may bring a new mark to the end. The colon of a
    // prefix left alone goes here too: "Plan:" becomes "Plan". Words of marks only leave an empty
    // title, and the callers have to expect that.
    while (drop_end(text, kWordEnds)) {}
    text = trim(text);
    return text.empty() ? std::string() : capitalized(text);
}

// Empty for a command without a mode, which compose_title takes as no prefix.
std::string_view mode_title_prefix(std::string_view command) {
    auto mode = std::ranges::find(kModes, lower_ascii(command), &Mode::command);
    return mode == kModes.end() ? std::string_view() : mode->prefix;
}

// "/SITE" gives "Build website"; a command that isn't in the table becomes its own title,
// "/deploy" giving "Deploy".
std::string command_only_title(std::string_view command) {
    std::string lower = lower_ascii(command);
    auto mode = std::ranges::find(kModes, lower, &Mode::command);
    return mode == kModes.end() ? capitalized(lower) : std::string(mode->alone);
}

}  // namespace zelk::background
