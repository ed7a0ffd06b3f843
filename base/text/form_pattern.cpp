/*
 * Translates a pattern from a form into RE2's syntax, or refuses it with an error that tells bad
 * syntax from too much size. It is a recursive descent: alternatives consist of branches, branches
 * of quantified atoms, and a group among the atoms starts again with alternatives. Each level
 * returns its translated text with the size it has once repetitions are written out. The levels
 * share one position, which moves only forward, and the counts of items and open groups, so a
 * reader serves for one pattern.
 */
#include <fmt/format.h>

#include <charconv>

#include "base/text/number.h"
#include "base/text/pattern_syntax.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

// Each open group adds a round of nested calls, so this also bounds the stack.
constexpr int kDeepestGroup = 64;
// Of the parts of a pattern, the ranges of a class, and what repeats come to.
constexpr size_t kMostItems = 2048;
constexpr size_t kMostRepeats = 1024;
// The text needs a limit of its own, 16 MiB: a class counts as one item however long it is.
constexpr size_t kLongestSyntax = 16 << 20;

constexpr std::string_view kLiterals = "$()*+./?[\\]^{|}";
constexpr std::string_view kSpace =
    "\\x{9}-\\x{d}\\x{20}\\x{a0}\\x{1680}\\x{2000}-\\x{200a}\\x{2028}\\x{2029}\\x{202f}\\x{205f}\\x{3000}\\x{"
    "feff}";
// The complement of kSpace, range by range: a change to one needs the same in the other. It is
// written out because "\S" can stand among other members of a class, where "^" would turn them
// all.
constexpr std::string_view kNotSpace =
    "\\x{0}-\\x{8}\\x{e}-\\x{1f}\\x{21}-\\x{9f}\\x{a1}-\\x{167f}\\x{1681}-\\x{1fff}\\x{200b}-\\x{2027}"
    "\\x{202a}-\\x{202e}\\x{2030}-\\x{205e}\\x{2060}-\\x{2fff}\\x{3001}-\\x{fefe}\\x{ff00}-\\x{10ffff}";

// A part of the pattern in RE2's syntax, and its size with every repetition written out.
struct Piece {
    std::string re2;
    size_t size = 0;
};

Error invalid() { return {"InvalidSchema", "the pattern is not valid"}; }
Error too_large() { return {"LimitExceeded", "the pattern is too large"}; }

class FormReader {
public:
    explicit FormReader(std::string_view pattern) : pattern_(pattern) {}

    Result<std::string> read() {
        Piece all = TRY(alternation());
        if (at_ < pattern_.size()) return std::unexpected(invalid());
        // One more is added for the whole, so a pattern of size 2047 is the largest that passes.
        if (all.size + 1 > kMostItems) return std::unexpected(too_large());
        return std::move(all.re2);
    }

private:
    // The end gives '\0', but a pattern may contain that character too. Where the difference
    // matters, at_ is compared with the size.
    char next(size_t ahead = 0) const { return at_ + ahead < pattern_.size() ? pattern_[at_ + ahead] : '\0'; }
    bool take(char c) {
        bool there = at_ < pattern_.size() && pattern_[at_] == c;
        at_ += there;
        return there;
    }
    bool at_quantifier() const {
        return at_ < pattern_.size() && std::string_view("*+?{").contains(pattern_[at_]);
    }

    // Counts what the pattern itself holds, each part once; Piece::size counts the repetitions as
    // well.
    Result<> count_item() {
        if (++items_ > kMostItems) return std::unexpected(too_large());
        return {};
    }

    Result<Piece> alternation() {
        Piece all = TRY(branch());
        while (take('|')) {
            Piece other = TRY(branch());
            TRY(count_item());
            all.re2 += '|';
            all.re2 += other.re2;
            all.size += other.size + 1;
        }
        return all;
    }

    Result<Piece> branch() {
        Piece all;
        // A ")" with no open group doesn't end the branch: it goes on to atom(), which refuses it.
        for (bool first = true; at_ < pattern_.size() && next() != '|' && !(next() == ')' && depth_ > 0);
             first = false) {
            Piece one = TRY(quantified());
            if (!first) TRY(count_item());
            all.re2 += one.re2;
            all.size += one.size;
            if (all.re2.size() > kLongestSyntax) return std::unexpected(too_large());
        }
        // Any part has a size of at least 1, so 0 means an empty branch, as in "a|" or "()". It is
        // allowed and counts as one.
        if (all.size == 0) {
            TRY(count_item());
            all.size = 1;
        }
        return all;
    }

    Result<Piece> quantified() {
        if (next() == '^' || next() == '$') {
            TRY(count_item());
            // The anchors mean the start and end of the whole text, not of a line.
            Piece anchor{next() == '^' ? "\\A" : "\\z", 1};
            at_++;
            if (at_quantifier()) return std::unexpected(invalid());
            return anchor;
        }
        Piece one = TRY(atom());
        if (!at_quantifier()) return one;
        size_t least = 0, most = kNoEnd;
        switch (pattern_[at_++]) {
            case '*': break;
            case '+': least = 1; break;
            case '?': most = 1; break;
            default: TRY(bounds(least, most));
        }
        // A lazy mark changes how much is matched, not whether something matches, so it is read
        // and dropped.
        take('?');
        // A second quantifier, as in "a**" or "a{2}{3}", is refused.
        if (at_quantifier()) return std::unexpected(invalid());
        TRY(count_item());
        return repeated(one, least, most);
    }

    // RE2 allows fewer repetitions than forms may ask for, so they are written out.
    Result<Piece> repeated(const Piece& one, size_t least, size_t most) {
        // "a{2,4}" gives 4 copies, 2 of them optional: (?:a)(?:a)(?:a)?(?:a)?, of size 1 + 4 + 2 =
        // 7. Without an end one more copy takes the star, so "a+" becomes (?:a)(?:a)*.
        size_t copies = most == kNoEnd ? least + 1 : most;
        size_t optional = copies - least;
        Piece all{{}, 1 + copies * one.size + optional};
        // Nested repeats multiply: "(a{30}){30}" has 1 + 30 * 31 = 931, and another {30} around it
        // would make 27931. The test comes before the text is built. The 5 bytes are "(?:", ")"
        // and the mark behind it.
        if (all.size > kMostItems || copies * (one.re2.size() + 5) > kLongestSyntax) {
            return std::unexpected(too_large());
        }
        std::string copy = "(?:" + one.re2 + ")";
        for (size_t i = 0; i < least; i++) all.re2 += copy;
        for (size_t i = 0; i < optional; i++) all.re2 += copy + (most == kNoEnd ? '*' : '?');
        // "a{0}" has no copies and matches the empty text; the group gives it something to stand
        // for.
        if (copies == 0) all.re2 = "(?:)";
        return all;
    }

    // "{3}" means exactly 3, "{3,}" has no end, and "{5,3}" is refused. The first number can't be
    // left out.
    Result<> bounds(size_t& least, size_t& most) {
        least = TRY(number());
        most = least;
        if (take(',')) {
            most = kNoEnd;
            if (next() != '}') most = TRY(number());
        }
        if (!take('}') || most < least) return std::unexpected(invalid());
        return {};
    }

    Result<size_t> number() {
        size_t value = 0;
        const char* start = pattern_.data() + at_;
        auto [end, error] = std::from_chars(start, pattern_.data() + pattern_.size(), value);
        // Without a digit from_chars() doesn't move. With too many digits it passes them all and
        // reports the range, so a huge number is too large and not invalid.
        if (end == start) return std::unexpected(invalid());
        at_ += end - start;
        if (error != std::errc{} || value > kMostRepeats) return std::unexpected(too_large());
        return value;
    }

    Result<Piece> atom() {
        char c = next();
        if (c == '(') return group();
        // A group has returned by now without being counted, as its contents count themselves.
        TRY(count_item());
        if (c == '[') return set();
        if (c == '\\') return escape();
        if (c == '.') {
            at_++;
            return Piece{"[^\\n\\r\\x{2028}\\x{2029}]", 1};
        }
        // These need a backslash to stand for themselves. "|", "^" and "$" don't get here: the
        // callers deal with them.
        if (std::string_view(")*+?]{}").contains(c)) return std::unexpected(invalid());
        Piece literal{{}, 1};
        // A whole UTF-8 character is taken, so a quantifier after it repeats all its bytes.
        append_re2_literal(literal.re2, TRY(character()));
        return literal;
    }

    Result<Piece> group() {
        at_++;
        // This refuses every form that starts with "(?", such as look-ahead and named groups.
        if (next() == '?') return std::unexpected(invalid());
        if (depth_ == kDeepestGroup) return std::unexpected(too_large());
        depth_++;
        Piece inside = TRY(alternation());
        if (!take(')')) return std::unexpected(invalid());
        depth_--;
        // The brackets keep alternatives together: without them "(a|b)c" would become a|bc. They
        // capture nothing.
        inside.re2 = "(?:" + inside.re2 + ")";
        return inside;
    }

    Result<char32_t> character() {
        Utf8Step step = utf8_step(pattern_, at_);
        if (!step.valid) return std::unexpected(invalid());
        at_ += step.size;
        return step.character;
    }

    Result<Piece> escape() {
        auto set_of = [&](std::string_view members, bool negated) {
            at_ += 2;
            return Piece{fmt::format("[{}{}]", negated ? "^" : "", members), 1};
        };
        switch (next(1)) {
            case 'd': return set_of("0-9", false);
            case 'D': return set_of("0-9", true);
            case 'w': return set_of("0-9A-Za-z_", false);
            case 'W': return set_of("0-9A-Za-z_", true);
            case 's': return set_of(kSpace, false);
            case 'S': return set_of(kSpace, true);
            case 'p':
            case 'P':
                for (std::string_view name : {"{L}", "{Letter}"}) {
                    if (!pattern_.substr(at_ + 2).starts_with(name)) continue;
                    // next(1) is read before set_of() moves past the backslash and the letter; the
                    // name in braces is skipped after that.
                    Piece letter = set_of("\\pL", next(1) == 'P');
                    at_ += name.size();
                    return letter;
                }
                return std::unexpected(invalid());
            default: break;
        }
        Piece literal{{}, 1};
        append_re2_literal(literal.re2, TRY(escaped_character(kLiterals, true)));
        return literal;
    }

    // Starts at the backslash. A letter without a meaning here is refused and not taken as itself,
    // so "\b" fails. The literals differ by place: "\-" is valid only inside a class.
    Result<char32_t> escaped_character(std::string_view literals, bool braces) {
        at_++;
        if (at_ == pattern_.size()) return std::unexpected(invalid());
        switch (char c = pattern_[at_++]) {
            case '0':
                // A digit after "\0" would make it look like an octal number.
                if (next() >= '0' && next() <= '9') return std::unexpected(invalid());
                return U'\0';
            case 'f': return U'\f';
            case 'n': return U'\n';
            case 'r': return U'\r';
            case 't': return U'\t';
            case 'v': return U'\v';
            case 'x': return hexadecimal(2);
            case 'u': {
                if (!braces || !take('{')) return hexadecimal(4);
                size_t digits = pattern_.substr(at_, 7).find('}');
                if (digits == pattern_.npos || digits == 0) return std::unexpected(invalid());
                char32_t value = TRY(hexadecimal(digits));
                at_++;
                return value;
            }
            default:
                if (!literals.contains(c)) return std::unexpected(invalid());
                return static_cast<char32_t>(c);
        }
    }

    Result<char32_t> hexadecimal(size_t digits) {
        std::string_view text = pattern_.substr(at_, digits);
        const auto value = read_number<uint32_t>(text, 16);
        if (text.size() < digits || !value || *value > 0x10ffff || (*value >= 0xd800 && *value < 0xe000))
            return std::unexpected(invalid());
        at_ += digits;
        return static_cast<char32_t>(*value);
    }

    Result<Piece> set() {
        at_++;
        Piece all{"[", 1};
        if (take('^')) all.re2 += '^';
        size_t ranges = 0;
        // The first member may be "]" itself: "[]a]" holds "]" and "a", and "[]" has no end.
        for (size_t first = at_; at_ == first || next() != ']';) {
            if (at_ >= pattern_.size()) return std::unexpected(invalid());
            if (std::string_view members = class_members(); !members.empty()) {
                at_ += 2;
                // A class such as "\d" can't begin a range, so "[\d-x]" is refused. In "[\d-]" the
                // "-" stands for itself.
                if (next() == '-' && next(1) != ']') return std::unexpected(invalid());
                all.re2 += members;
                continue;
            }
            char32_t low = TRY(member()), high = low;
            // A "-" just before the "]" is left for the next round, as a member of its own.
            if (next() == '-' && next(1) != ']') {
                at_++;
                high = TRY(member());
                if (high < low) return std::unexpected(invalid());
            }
            append_re2_literal(all.re2, low);
            if (high != low) append_re2_literal(all.re2 += '-', high);
            // The class counts as one item, so its ranges have this limit of their own.
            if (++ranges > kMostItems) return std::unexpected(too_large());
        }
        at_++;
        all.re2 += ']';
        return all;
    }

    // Gives nothing for "\D", "\W" and "\p"; member() then refuses them inside a class.
    std::string_view class_members() const {
        if (next() != '\\') return {};
        switch (next(1)) {
            case 'd': return "0-9";
            case 'w': return "0-9A-Za-z_";
            case 's': return kSpace;
            case 'S': return kNotSpace;
            default: return {};
        }
    }

    Result<char32_t> member() {
        if (next() != '\\') return character();
        return escaped_character("$()*+-./?[\\]^{|}", false);
    }

    // The largest size_t, so the test for most < least in bounds() can't fail on it.
    static constexpr size_t kNoEnd = -1;

    std::string_view pattern_;
    size_t at_ = 0;
    int depth_ = 0;
    size_t items_ = 0;
};

}  // namespace

Result<std::string> read_form_pattern(std::string_view pattern) { return FormReader(pattern).read(); }

}  // namespace zelk
