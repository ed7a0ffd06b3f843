#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/pattern_syntax.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

constexpr int kDeepestGroup = 32;

bool is_quantifier(char c) { return c == '*' || c == '+' || c == '?'; }

// What stands for the escape between brackets. \s holds the vertical tab, which RE2's doesn't.
std::string_view class_escape(char c) {
    switch (c) {
        case 'd': return "\\d";
        case 'w': return "\\w";
        case 's': return "\\s\\v";
        case 'D': return "\\D";
        case 'W': return "\\W";
        case 'S': return "\\x{0}-\\x{8}\\x{e}-\\x{1f}!-\\x{10ffff}";
        default: return {};
    }
}

class SearchReader {
public:
    explicit SearchReader(std::string_view pattern) : pattern_(pattern) {}

    SearchSyntax read() && {
        if (alternation() && at_ < pattern_.size()) refuse(at_, 1, PatternRefusal::unmatched_close);
        return {std::move(out_), refusal_};
    }

private:
    char next(size_t ahead = 0) const { return at_ + ahead < pattern_.size() ? pattern_[at_ + ahead] : '\0'; }

    bool refuse(size_t offset, size_t length, PatternRefusal::Kind kind) {
        refusal_ = PatternRefusal{offset, length, kind};
        return false;
    }

    // Up to the end or a closing bracket, which stays unread. False once something is refused.
    bool alternation() {
        while (at_ < pattern_.size() && pattern_[at_] != ')') {
            if (pattern_[at_] == '|') {
                out_ += '|';
                at_++;
            } else if (!atom() || !quantifier()) {
                return false;
            }
        }
        return true;
    }

    bool quantifier() {
        if (!is_quantifier(next())) return true;
        out_ += pattern_[at_++];
        if (next() == '?') out_ += pattern_[at_++];
        return !is_quantifier(next()) || refuse(at_, 1, PatternRefusal::nothing_to_repeat);
    }

    bool atom() {
        switch (char c = pattern_[at_]) {
            case '.':
            case '^':
            case '$': out_ += c; break;
            case '(': return group();
            case '[': return set();
            case '\\': return escape();
            case '*':
            case '+':
            case '?': return refuse(at_, 1, PatternRefusal::nothing_to_repeat);
            case '{': return counted_bound();
            case '}': return refuse(at_, 1, PatternRefusal::needs_escape);
            default: append_re2_literal(out_, character()); return true;
        }
        at_++;
        return true;
    }

    char32_t character() {
        Utf8Step step = utf8_step(pattern_, at_);
        at_ += step.size;
        return step.valid ? step.character : U'\uFFFD';  // as which a broken byte of the text is matched
    }

    bool group() {
        size_t open = at_++;
        if (next() == '?') {
            char kind = next(1);
            size_t length = pattern_.size() - open;
            if (length == 2) return refuse(open, 2, PatternRefusal::needs_escape);
            if (kind == '=' || kind == '!') return refuse(open, 3, PatternRefusal::lookaround);
            if (kind == '<') {
                if (next(2) == '=' || next(2) == '!') return refuse(open, 4, PatternRefusal::lookaround);
                return refuse(open, 3, PatternRefusal::needs_escape);
            }
            if (kind != ':') {
                size_t end = pattern_.substr(open, 12).find_first_of("):");
                return refuse(open, end == pattern_.npos ? std::min<size_t>(length, 4) : end + 1,
                              PatternRefusal::inline_flags);
            }
            at_ += 2;
        }
        if (depth_ == kDeepestGroup) return refuse(open, 1, PatternRefusal::needs_escape);
        depth_++;
        out_ += "(?:";
        if (!alternation()) return false;
        if (at_ == pattern_.size()) return refuse(open, 1, PatternRefusal::unclosed_group);
        depth_--;
        at_++;
        out_ += ')';
        return true;
    }

    bool counted_bound() {
        size_t end = at_ + 1;
        auto digits = [&] {
            while (end < pattern_.size() && is_digit(pattern_[end])) end++;
        };
        digits();
        bool counted = end > at_ + 1;
        if (end < pattern_.size() && pattern_[end] == ',') {
            end++;
            digits();
        }
        if (!counted || end == pattern_.size() || pattern_[end] != '}') {
            return refuse(at_, 1, PatternRefusal::needs_escape);
        }
        return refuse(at_, end + 1 - at_, PatternRefusal::counted_bound);
    }

    bool escape() {
        char c = next(1);
        if (std::string_view members = class_escape(c); !members.empty()) {
            out_.append("[").append(members).append("]");
            at_ += 2;
            return true;
        }
        if (c == 'b' || c == 'B') return refuse(at_, 2, PatternRefusal::word_boundary);
        if (c >= '1' && c <= '9') return refuse(at_, 2, PatternRefusal::backreference);
        if (!escaped_literal()) return false;
        append_re2_literal(out_, character());
        return true;
    }

    // Steps over a backslash that makes the next character a literal.
    bool escaped_literal() {
        if (at_ + 1 == pattern_.size()) return refuse(at_, 1, PatternRefusal::needs_escape);
        if (is_letter(next(1)) || is_digit(next(1))) return refuse(at_, 2, PatternRefusal::needs_escape);
        at_++;
        return true;
    }

    bool set() {
        size_t open = at_++;
        out_ += '[';
        if (next() == '^') {
            out_ += '^';
            at_++;
        }
        for (size_t first = at_; at_ == first || next() != ']';) {
            if (at_ >= pattern_.size()) return refuse(open, 1, PatternRefusal::unclosed_class);
            if (next() == '\\') {
                if (std::string_view members = class_escape(next(1)); !members.empty()) {
                    out_ += members;
                    at_ += 2;
                    continue;
                }
                if (!escaped_literal()) return false;
            }
            char32_t low = character(), high = low;
            if (next() == '-' && at_ + 1 < pattern_.size() && next(1) != ']') {
                at_++;
                bool is_class = next() == '\\' && !class_escape(next(1)).empty();
                if (!is_class && next() == '\\' && !escaped_literal()) return false;
                high = character();
                if (is_class || high < low) return refuse(open, 1, PatternRefusal::needs_escape);
            }
            append_re2_literal(out_, low);
            if (high != low) append_re2_literal(out_ += '-', high);
        }
        at_++;
        out_ += ']';
        return true;
    }

    std::string_view pattern_;
    size_t at_ = 0;
    int depth_ = 0;
    std::string out_;
    std::optional<PatternRefusal> refusal_;
};

std::string_view quoted_part(std::string_view pattern, const PatternRefusal& refusal) {
    return refusal.offset < pattern.size() ? pattern.substr(refusal.offset, refusal.length)
                                           : std::string_view{};
}

std::string_view search_reason(PatternRefusal::Kind kind) {
    switch (kind) {
        case PatternRefusal::inline_flags:
            return "Inline flags are not supported; pass case_insensitive=true instead.";
        case PatternRefusal::word_boundary:
            return "\\b is not supported; use a class such as [^A-Za-z0-9_] or drop it.";
        case PatternRefusal::counted_bound:
            return "{n} bounds are not supported; repeat the atom, such as [0-9][0-9] for [0-9]{2}.";
        case PatternRefusal::lookaround:
            return "Lookaround is not supported; match the text you want directly.";
        case PatternRefusal::backreference: return "Backreferences are not supported.";
        case PatternRefusal::unmatched_close:
            return "This ) has no matching (; escape it as \\) to match it literally.";
        case PatternRefusal::unclosed_group: return "This ( is never closed; close it or escape it as \\(.";
        case PatternRefusal::unclosed_class: return "This [ is never closed; close it or escape it as \\[.";
        case PatternRefusal::nothing_to_repeat:
            return "There is nothing before this to repeat; escape it with a backslash to match it "
                   "literally.";
        case PatternRefusal::needs_escape: break;
    }
    return "Escape a literal ( ) [ ] { } * + ? . | ^ $ or \\ with a backslash.";
}

}  // namespace

void append_re2_literal(std::string& out, char32_t character) {
    bool plain = character >= 0x80 || is_letter(static_cast<char>(character)) ||
                 is_digit(static_cast<char>(character));
    if (plain) {
        append_utf8(out, character);
    } else {
        fmt::format_to(std::back_inserter(out), "\\x{{{:x}}}", static_cast<uint32_t>(character));
    }
}

SearchSyntax read_search_pattern(std::string_view pattern) { return SearchReader(pattern).read(); }

std::optional<PatternRefusal> refuse_pattern(std::string_view pattern) {
    return read_search_pattern(pattern).refusal;
}

std::string explain_search_refusal(std::string_view pattern, const PatternRefusal& refusal) {
    PatternRefusal quoted = refusal;
    quoted.length = std::max<size_t>(refusal.length, 1);
    return fmt::format(
        "regex_search field \"pattern\" is not a supported regex at byte {} (\"{}\"). {} Supported: "
        "literals, . ^ $ ( ) (?:) | * + ? and lazy forms, [...] classes, \\d \\w \\s \\D \\W \\S.",
        refusal.offset, printable(quoted_part(pattern, quoted)), search_reason(refusal.kind));
}

std::string explain_until_refusal(std::string_view pattern, const PatternRefusal& refusal) {
    std::string part = cut_end(collapse_white_space(quoted_part(pattern, refusal)), 16);
    size_t at = refusal.offset;
    auto unsupported = [&](std::string_view instead) {
        return fmt::format("\"{}\" at byte {} is not supported. {}", part, at, instead);
    };
    auto say = [&]() -> std::string {
        switch (refusal.kind) {
            case PatternRefusal::inline_flags:
                return unsupported(
                    "Matching is case-sensitive, so list the cases instead, such as "
                    "error|Error|ERROR or [Ee]rror.");
            case PatternRefusal::word_boundary:
                return unsupported(
                    "until matches anywhere in a line, so drop it, or use a class such as "
                    "[^A-Za-z0-9_].");
            case PatternRefusal::counted_bound:
                return unsupported(
                    "Repeat the atom instead, such as [0-9][0-9] for [0-9]{2} or "
                    "[0-9][0-9][0-9]+ for [0-9]{3,}.");
            case PatternRefusal::lookaround:
                return unsupported("Match the lines you want directly, such as status=[^2] or status=2[^0].");
            case PatternRefusal::backreference:
                return unsupported("Write the repeated text out instead, such as (ab)ab for (ab)\\1.");
            case PatternRefusal::unmatched_close:
                return fmt::format(
                    "\"{}\" at byte {} has no matching \"(\". Escape it as \\) to match a literal ).", part,
                    at);
            case PatternRefusal::unclosed_group:
                return fmt::format(
                    "the \"(\" at byte {} is never closed. Close it, or escape it as \\( to match it "
                    "literally.",
                    at);
            case PatternRefusal::unclosed_class:
                return fmt::format(
                    "the \"[\" at byte {} is never closed. Close it, or escape it as \\[ to match it "
                    "literally.",
                    at);
            case PatternRefusal::nothing_to_repeat:
                return fmt::format(
                    "\"{0}\" at byte {1} has nothing to repeat. Escape it as \\{0} to match a literal "
                    "{0}.",
                    part, at);
            case PatternRefusal::needs_escape: break;
        }
        std::string_view reason = search_reason(PatternRefusal::needs_escape);
        if (part.empty()) return fmt::format("the pattern is not valid at byte {}. {}", at, reason);
        return fmt::format("\"{}\" at byte {} is not valid. {}", part, at, reason);
    };
    return "monitor field \"until\" is not a valid regex: " + say() +
           " Supported: literals, . [...] [^...] ^ $ ( ) (?:...) | * + ? \\d \\w \\s and escapes such as \\. "
           "\\(.";
}

}  // namespace zelk
