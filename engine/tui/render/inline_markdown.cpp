/*
 * Turns the text of one markdown block into styled spans in three passes. The first cuts it into
 * tokens: finished pieces such as code and links, plain text between them, and runs of *, _ or ~
 * that may be emphasis. The second pairs those runs and notes on the tokens where each mark begins
 * and ends; the third walks the tokens with a counter for each mark and writes the spans. While
 * the text is still open, unfinished constructs mostly show as if they were closed, so the passes
 * also treat what touches its end specially.
 */
#include "engine/tui/render/inline_markdown.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <vector>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/formula.h"
#include "base/text/letters.h"
#include "base/text/named_character.h"
#include "base/text/script.h"
#include "base/text/utf8.h"
#include "engine/tui/render/markdown_lines.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

// It also bounds how far a bracket or an angle looks for its end, so that many unclosed ones don't
// each read the whole text.
constexpr size_t kMostLinkBytes = 2083;
constexpr size_t kNone = std::string_view::npos;

enum class Mark : uint8_t { strong, emphasis, strike };

// Either a finished piece with text, look and link, or a delimiter run, whose text stays empty
// until write() fills in the signs that no pair has used.
struct Token {
    std::string text;
    Style look;
    std::string link;
    // Of a run of *, _ or ~:
    char delimiter{};
    // `length` stays as it was read, because match() needs it; `left` shrinks as pair() uses up
    // signs.
    size_t length{}, left{};
    bool opens{}, closes{}, at_end{};
    int marks[3] = {};  // how many of each begin (or end, below 0) with this token
};

// ASCII exactly; beyond it, the blocks that hold nothing but signs.
bool is_sign(char32_t c) {
    if (c < 0x80) return is_punctuation(static_cast<char>(c));
    return (c >= 0xa1 && c <= 0xbf && c != 0xaa && c != 0xb5 && c != 0xba) || c == 0xd7 || c == 0xf7 ||
           (c >= 0x2010 && c <= 0x205e) || (c >= 0x20a0 && c <= 0x20cf) || (c >= 0x2190 && c <= 0x2bff) ||
           (c >= 0x3001 && c <= 0x3020) || (c >= 0xff01 && c <= 0xff0f) || (c >= 0xff1a && c <= 0xff20) ||
           (c >= 0xff3b && c <= 0xff40) || (c >= 0xff5b && c <= 0xff65) || (c >= 0x1f000 && c <= 0x1faff);
}

// A target that printable() would change is refused rather than repaired, since a repaired one
// would lead elsewhere.
bool is_safe_link(std::string_view target) {
    return !target.empty() && target.size() <= kMostLinkBytes && printable(target) == target;
}

// Drops each backslash that escapes the sign behind it: "a\_b" becomes "a_b", and of two
// backslashes one remains. One before a letter or at the end stays.
std::string without_escapes(std::string_view text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] != '\\' || !is_escaped(text, i + 1)) plain += text[i];
    return plain;
}

// Where the run of as many backticks begins that ends the code from `at` on.
size_t code_end(std::string_view text, size_t at, size_t backticks) {
    while ((at = text.find('`', at)) != kNone) {
        // A run of another length is skipped whole; otherwise the tail of a longer run could pass
        // for the end.
        const size_t stop = std::min(text.find_first_not_of('`', at), text.size());
        if (stop - at == backticks) break;
        at = stop;
    }
    return at;
}

// The first closing bracket from `at` on that doesn't stand in code.
size_t closing_bracket(std::string_view text, size_t at) {
    // A code span that begins before the bracket found so far moves the search behind it. In "[a
    // `]` b]" the bracket at 4 lies in the code from 3 to 5, so the search goes on at 6 and finds
    // the one at 8. Backticks without an end are skipped as ordinary signs.
    size_t close = text.find(']', at);
    while (close != kNone && (at = text.find('`', at)) < close) {
        const size_t start = text.find_first_not_of('`', at), end = code_end(text, start, start - at);
        at = end == kNone ? start : end + (start - at);
        if (close < at) close = text.find(']', at);
    }
    return close;
}

// Both views point into the text that was searched, and the target still has its escapes. `end` is
// the place behind the closing parenthesis.
struct LinkParts {
    std::string_view text, target;
    size_t end{};
};

// "[text](target "title")", from the bracket on. It stands on one line.
std::optional<LinkParts> bracket_link(std::string_view text, size_t at, bool empty_text) {
    // Only the end is cut off, so positions within the window are positions in the whole text.
    text = text.substr(0, at + 2 * kMostLinkBytes);
    text = text.substr(0, text.find('\n', at));
    const size_t close = closing_bracket(text, at);
    if (close == kNone || text.substr(close + 1, 1) != "(" || (close == at + 1 && !empty_text)) return {};
    LinkParts parts{text.substr(at + 1, close - at - 1), {}, 0};
    auto skip = [&](size_t i) { return std::min(text.find_first_not_of(" \t", i), text.size()); };
    size_t i = skip(close + 2), start = i;
    if (text.substr(i, 1) == "<") {
        const size_t end = text.find('>', i);
        if (end == kNone) return {};
        parts.target = text.substr(i + 1, end - i - 1);
        i = end + 1;
    } else {
        // Counting parentheses keeps those that belong to the target: in "(a_(b))" the first
        // closing one brings the depth back to 0 and the second ends the target. A blank or
        // control character ends it too, and an escaped sign isn't counted.
        for (int depth = 0; i < text.size() && static_cast<unsigned char>(text[i]) > ' '; ++i) {
            if (text[i] == '\\' && i + 1 < text.size() && is_punctuation(text[i + 1])) {
                ++i;
            } else if (text[i] == '(') {
                ++depth;
            } else if (text[i] == ')' && depth-- == 0) {
                break;
            }
        }
        parts.target = text.substr(start, std::min(i, text.size()) - start);
    }
    const size_t title = skip(i);
    // A title counts only with a blank before it; without one, the check for the closing
    // parenthesis below fails.
    if (title > i && title < text.size() && std::string_view("\"'(").contains(text[title])) {
        const char end = text[title] == '(' ? ')' : text[title];
        size_t last = title + 1;
        while (last < text.size() && (text[last] != end || is_escaped(text, last))) ++last;
        // If the title has no end, this lies beyond the text; skip() brings it back to the size
        // and the link is refused.
        i = last + 1;
    }
    i = skip(i);
    if (i >= text.size() || text[i] != ')') return {};
    parts.end = i + 1;
    return parts;
}

// "<https://…>" and "<someone@example.org>": the target, with its scheme.
std::string angle_link(std::string_view inside) {
    // An empty result means that this is neither an address with a scheme nor a mail address.
    const size_t colon = inside.find(':');
    if (inside.find_first_of(" \t\n<") != kNone) return {};
    if (colon != kNone && colon >= 2 && colon <= 32 && inside.substr(colon, 2) != "::" &&  // a type's name
        std::ranges::all_of(inside.substr(0, colon), [](char c) {
            return is_letter_or_digit(c) || std::string_view("+-.").contains(c);
        }))
        return std::string(inside);
    const size_t sign = inside.find('@');
    // A mail address has a single '@' with something on both sides and no colon; behind the '@'
    // only letters, digits, '-' and '.' may stand.
    if (colon != kNone || sign == kNone || sign == 0 || inside.find('@', sign + 1) != kNone ||
        !std::ranges::all_of(inside.substr(sign + 1),
                             [](char c) { return is_letter_or_digit(c) || c == '-' || c == '.'; }) ||
        sign + 1 == inside.size())
        return {};
    return "mailto:" + std::string(inside);
}

// Reads one text once. It keeps a view of the text and references to theme and context, so all
// three must outlive it; the tokens and the resulting line own their strings.
class Inline {
public:
    Inline(std::string_view text, const Theme& theme, const InlineContext& context)
        : text_(text), theme_(theme), context_(context) {}

    Line read() && {
        scan();
        pair();
        return write();
    }

private:
    // `from_` is the first byte that no token holds yet, and `at_` the one being looked at.
    // Passing over a sign moves only `at_`, so it ends up here as plain text.
    void plain(size_t end) {
        if (end > from_) tokens_.push_back({.text = std::string(text_.substr(from_, end - from_))});
    }
    // Replaces the source from `start` to `end` by the token, after saving the plain text before
    // it. An empty token without a delimiter isn't kept, which is how signs are made to vanish.
    void take(size_t start, size_t end, Token token) {
        plain(start);
        if (!token.text.empty() || token.delimiter) tokens_.push_back(std::move(token));
        from_ = at_ = end;
    }
    void take_link(size_t end, const Line& text, const std::string& target) {
        Style look = theme_.link;
        look.underline = true;
        take(at_, end, {});
        std::string words;
        // The spans become ordinary tokens, so emphasis around the link still reaches them. The
        // target overrides a link that a span may have had of its own.
        for (const Span& span : text) {
            tokens_.push_back({.text = span.text, .look = over(look, span.style), .link = target});
            words += span.text;
        }
        if (const std::string real = undisclosed_target(words, target); !real.empty())
            tokens_.push_back({.text = " (" + real + ")"});
    }

    void scan() {
        // Each character that construct() handles must be listed here, or the search jumps over
        // it.
        constexpr std::string_view kStarts = "\\$&`![<*_~h";
        while (at_ < text_.size()) {
            at_ = std::min(text_.find_first_of(kStarts, at_), text_.size());
            // construct() may return true only after moving `at_`, or this loop would not end. On
            // false the sign stays as text and the next byte is tried; after "!" that can still be
            // a link's bracket.
            if (at_ < text_.size() && !construct(text_[at_])) ++at_;
        }
        plain(text_.size());
    }

    bool construct(char c) {
        switch (c) {
            case '$': return formula();
            // A formula can begin with a backslash as well, so it is tried before the escape would
            // use that backslash up.
            case '\\': return formula() || escape();
            case '&': return reference();
            case '`': return code();
            case '!': return text_.substr(at_ + 1, 1) == "[" && link(at_ + 1, true);
            case '[': return footnote() || link(at_, false);
            case '<': return angle();
            case 'h': return address();
            default: return delimiter(c);
        }
    }

    bool formula() {
        const auto found = formula_at(text_, at_);
        if (!found) return false;
        take(at_, found->end, {.text = printable(found->text, Keep::prose), .look = {.italic = true}});
        return true;
    }
    bool escape() {
        // Before a line feed the backslash goes and the feed stays. At the end of open text it is
        // held back, as the next character decides what it means; at the end of finished text it
        // is shown.
        if (at_ + 1 == text_.size() ? context_.open : text_[at_ + 1] == '\n') {
            take(at_, at_ + 1, {});
            return true;
        }
        if (at_ + 1 == text_.size() || !is_punctuation(text_[at_ + 1])) return false;
        take(at_, at_ + 2, {.text = std::string(1, text_[at_ + 1])});
        return true;
    }
    bool reference() {
        const size_t end = text_.substr(0, at_ + kLongestCharacterName + 2).find(';', at_);
        if (end == kNone) return false;
        const std::string character = character_reference(text_.substr(at_ + 1, end - at_ - 1));
        if (character.empty()) return false;
        // The character arises only after the whole text was made printable, so it has to pass
        // through printable() itself.
        take(at_, end + 1, {.text = printable(character, Keep::prose)});
        return true;
    }
    bool code() {
        const size_t start = std::min(text_.find_first_not_of('`', at_), text_.size()), length = start - at_;
        const size_t end = code_end(text_, start, length);
        // Without an end, the whole run is passed over at once; otherwise its last backticks would
        // be tried again as a shorter run. In open text the code reaches to the end instead.
        if (end == kNone && !context_.open) {
            at_ = start;
            return true;  // an ordinary sign after all
        }
        std::string_view inside = text_.substr(start, end == kNone ? kNone : end - start);
        // One blank on each side is dropped, which lets code begin or end with a backtick: "`` `a`
        // ``" shows as "`a`". Code of nothing but blanks keeps them.
        if (end != kNone && inside.size() >= 2 && inside.front() == ' ' && inside.back() == ' ' &&
            !is_blank(inside))
            inside = inside.substr(1, inside.size() - 2);
        std::string target;
        // Code that is an address as a whole becomes a link, and one trailing sign such as a full
        // stop may be left over. The size test keeps out a lone character, for which 0 + 1 would
        // be enough, and a bare scheme.
        if (web_address_size(inside, 0) + 1 >= inside.size() && inside.size() > 8)
            target = inside.substr(0, web_address_size(inside, 0));
        take(at_, end == kNone ? text_.size() : end + length,
             {.text = std::string(inside), .look = theme_.code, .link = std::move(target)});
        return true;
    }
    bool link(size_t bracket, bool image) {
        auto parts = bracket_link(text_, bracket, image);
        if (!parts || !is_safe_link(parts->target)) return open_link(bracket);
        // The words are read as finished text without footnotes. The context is a temporary that
        // lives only until this statement ends, so the reader can't be kept for later.
        Line shown = Inline(parts->text, theme_, {}).read();
        if (image && shown.empty()) shown = {{"image", {}, {}}};
        if (image) shown.insert(shown.begin(), {"▧ ", {}, {}});
        take_link(parts->end, shown, without_escapes(parts->target));
        return true;
    }
    // One that is still being written shows as its text.
    bool open_link(size_t bracket) {
        const std::string_view rest = text_.substr(bracket);
        if (!context_.open || rest.size() > kMostLinkBytes || rest.contains('\n')) return false;
        const size_t close = closing_bracket(rest, 0);
        // A closed bracket is still unfinished only at the very end, or before a parenthesis that
        // hasn't been closed. Anything else has shown that it is no link.
        if (close != kNone && close + 1 < rest.size() &&
            (rest[close + 1] != '(' || rest.find(')', close) != kNone))
            return false;
        // Cutting the text itself hides the half-written target: "see [docs](htt" shows as "see
        // docs". The words are then scanned like any others, with the end of the text right behind
        // them.
        if (close != kNone) text_.remove_suffix(rest.size() - close);
        take(at_, bracket + 1, {});
        return true;
    }
    bool footnote() {
        if (!context_.footnotes || text_.substr(at_ + 1, 1) != "^") return false;
        const size_t end = text_.substr(0, at_ + kMostLinkBytes).find(']', at_);
        // With a colon behind it, this is where a note begins and not a reference to one.
        if (end == kNone || text_.substr(end + 1, 1) == ":") return false;
        auto number = context_.footnotes->find(text_.substr(at_ + 2, end - at_ - 2));
        if (number == context_.footnotes->end()) return false;
        take(at_, end + 1, {.text = "[" + std::to_string(number->second) + "]", .look = theme_.dim});
        return true;
    }
    bool angle() {
        const size_t end = text_.substr(0, at_ + kMostLinkBytes).find('>', at_);
        // The sign is hidden as soon as what follows reads as a link. The address shows as plain
        // text until the closing sign comes, because address() refuses one behind '<'.
        if (end == kNone && context_.open && !angle_link(text_.substr(at_ + 1)).empty()) {
            take(at_, at_ + 1, {});
            return true;
        }
        if (end == kNone || end == at_ + 1) return false;
        std::string_view inside = text_.substr(at_ + 1, end - at_ - 1);
        std::string target = angle_link(inside);
        if (!is_safe_link(target)) return false;
        take_link(end + 1, {{std::string(inside), {}, {}}}, target);
        return true;
    }
    bool address() {
        if (at_ > 0 && (is_letter_or_digit(text_[at_ - 1]) || text_[at_ - 1] == '<' || text_[at_ - 1] == '_'))
            return false;
        const size_t size = web_address_size(text_, at_);
        if (!size || !is_safe_link(text_.substr(at_, size))) return false;
        const std::string target(text_.substr(at_, size));
        take_link(at_ + size, {{target, {}, {}}}, target);
        return true;
    }

    // Decides from the characters on both sides whether a run can begin or end emphasis. Both can
    // hold, as for the stars in "a*b"; if neither does, the run is plain text. The edges of the
    // text count as blanks.
    bool delimiter(char c) {
        const size_t end = std::min(text_.find_first_not_of(c, at_), text_.size()), length = end - at_;
        size_t before = at_;
        while (before > 0 && (text_[--before] & 0xc0) == 0x80) continue;
        const char32_t left = at_ ? utf8_step(text_, before).character : U' ';
        const char32_t right = end < text_.size() ? utf8_step(text_, end).character : U' ';
        const auto ends_word = [](char32_t side) {
            return is_any_white_space(side) || is_sign(side) || runs_on(side);
        };
        const bool opens = !is_any_white_space(right) && (!is_sign(right) || ends_word(left));
        const bool closes = !is_any_white_space(left) && (!is_sign(left) || ends_word(right));
        Token token{.delimiter = c,
                    .length = length,
                    .left = length,
                    .opens = opens,
                    .closes = closes,
                    .at_end = end == text_.size()};
        // Between letters an underscore could do both, and then needs a sign on the outer side. In
        // "snake_case" it has letters on both sides, so it does neither and the name stays whole.
        if (c == '_') {
            token.opens = opens && (!closes || is_sign(left));
            token.closes = closes && (!opens || is_sign(right));
        }
        if (context_.open && token.at_end && !token.opens && !token.closes) {
            take(at_, end, {});  // what it means shows with the next character
            return true;
        }
        if ((c == '~' && length != 2) || (!token.opens && !token.closes)) {
            at_ = end;
            return true;
        }
        take(at_, end, std::move(token));
        return true;
    }

    // With `to` at tokens_.size() the mark has no end and holds for the rest of the text.
    void mark(size_t from, size_t to, Mark what) {
        ++tokens_[from].marks[static_cast<int>(what)];
        if (to < tokens_.size()) --tokens_[to].marks[static_cast<int>(what)];
    }
    static Mark mark_of(char c, size_t used) {
        return c == '~' ? Mark::strike : used == 2 ? Mark::strong : Mark::emphasis;
    }

    // Each closing run takes the nearest opening one of its kind; a floor for each kind keeps this linear.
    void pair() {
        std::vector<size_t> openers;
        // Positions in `openers` below which a search was already in vain. They are kept apart by
        // what match() asks of the closing run: its character, whether it also opens, and its
        // length modulo 3.
        size_t floors[3][2][3] = {};
        for (size_t i = 0; i < tokens_.size(); ++i) {
            Token& closer = tokens_[i];
            if (!closer.delimiter) continue;
            size_t& floor =
                floors[std::string_view("*_~").find(closer.delimiter)][closer.opens][closer.length % 3];
            // One run can close several times: "***a***" first pairs two signs as strong, then the
            // one left on each side as emphasis.
            while (closer.closes && closer.left) {
                size_t place = openers.size();
                while (place > floor && !match(tokens_[openers[place - 1]], closer)) --place;
                if (place <= floor) {
                    floor = openers.size();
                    break;
                }
                const size_t opener = openers[place - 1];
                const size_t used = tokens_[opener].left >= 2 && closer.left >= 2 ? 2 : 1;
                mark(opener, i, mark_of(closer.delimiter, used));
                tokens_[opener].left -= used;
                closer.left -= used;
                // Openers above the matched one can no longer be closed, since their pairs would
                // cross this one.
                for (size_t gone = place; gone < openers.size(); ++gone) leave_open(openers[gone]);
                openers.resize(tokens_[opener].left ? place : place - 1);
                // The list has become shorter; a floor beyond its end would hide openers that are
                // added later.
                for (auto& kind : floors)
                    for (auto& by_opens : kind)
                        for (size_t& each : by_opens) each = std::min(each, openers.size());
            }
            if (closer.opens && closer.left) openers.push_back(i);
        }
        for (size_t opener : openers) leave_open(opener);
    }
    // If either run could both open and close, lengths that add up to a multiple of 3 don't match,
    // unless both are multiples themselves. In "*a**b*" the inner run of 2 therefore doesn't close
    // the first star (1 + 2 = 3); the last star does, and "a**b" becomes emphasis.
    static bool match(const Token& opener, const Token& closer) {
        if (opener.delimiter != closer.delimiter) return false;
        if (closer.delimiter == '~' || !(opener.closes || closer.opens)) return true;
        return (opener.length + closer.length) % 3 != 0 || (opener.length % 3 == 0 && closer.length % 3 == 0);
    }
    // What is still being written shows as it will when it is closed.
    void leave_open(size_t opener) {
        Token& token = tokens_[opener];
        // A run at the very end has nothing behind it to mark and may still grow, so it is left
        // alone. In finished text nothing is marked and unused signs remain to be printed.
        while (context_.open && token.left && !token.at_end) {
            const size_t used = token.left >= 2 ? 2 : 1;
            mark(opener, tokens_.size(), mark_of(token.delimiter, used));
            token.left -= used;
        }
    }

    Line write() {
        Line line;
        int marks[3] = {};
        for (Token& token : tokens_) {
            auto look = [&] {
                Style style = over(context_.style, token.look);
                // Marks only add to the look, so a block that is bold already stays so. They are
                // counters because marks of one kind can nest.
                style.bold |= marks[0] > 0;
                style.italic |= marks[1] > 0;
                style.strike |= marks[2] > 0;
                return style;
            };
            // A closing run's own signs stand behind what it closes, an opening one's before it.
            for (int i = 0; i < 3; ++i) marks[i] += std::min(0, token.marks[i]);
            // Signs that found no partner are printed as they were. At the end of open text they
            // are held back, as the next character may give them a meaning.
            if (token.delimiter && !(context_.open && token.at_end))
                token.text.assign(token.left, token.delimiter);
            append(line, token.text, look(), token.link);
            for (int i = 0; i < 3; ++i) marks[i] += std::max(0, token.marks[i]);
        }
        return line;
    }

    std::string_view text_;
    const Theme& theme_;
    const InlineContext& context_;
    std::vector<Token> tokens_;
    size_t at_ = 0, from_ = 0;
};

}  // namespace

size_t web_address_size(std::string_view text, size_t at) {
    // The byte beyond the limit tells an address that is too long from one that just reaches it.
    text = text.substr(std::min(at, text.size()), kMostLinkBytes + 1);
    const size_t scheme = text.starts_with("https://") ? 8 : text.starts_with("http://") ? 7 : 0;
    if (!scheme) return 0;
    size_t end = std::min(text.find_first_of(" \t\n\v\f\r)>]}"), text.size());
    while (end > scheme && std::string_view("!*,.:;?_~").contains(text[end - 1])) --end;
    return end <= kMostLinkBytes ? end : 0;
}

Line inline_markdown(std::string_view text, const Theme& theme, const InlineContext& context) {
    // The reader only views this string, so it must live until read() returns.
    const std::string safe = printable(text, Keep::prose);
    return Inline(safe, theme, context).read();
}

}  // namespace zelk::tui
