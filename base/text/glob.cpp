/*
 * Matches names and paths against patterns with stars. wildcard_match() works on bytes; PathGlob
 * cuts a pattern into components and uses it for each of them, with `**` for any number of
 * folders. GitMatcher is separate, with sets, escapes, optional path rules and a budget of steps.
 * They all try a star with nothing first and let it grow when what follows fails.
 */
#include "base/text/glob.h"

#include <algorithm>
#include <cctype>
#include <optional>
#include <utility>

#include "base/text/cut.h"

namespace zelk {

// All matchers here remember only the last star: what stood before it has matched, and a longer match there
// could gain nothing. So the work is bounded by the pattern's size times the text's.

bool wildcard_match(std::string_view pattern, std::string_view text) {
    // A star also takes slashes here. For "*ab" on "aab" the first try fails at index 1; the star
    // then takes one byte, and "ab" fits the rest.
    size_t p = 0, t = 0;
    size_t after_star = pattern.npos, star_end = 0;
    while (t < text.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            after_star = ++p;
            star_end = t;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == text[t])) {
            p++;
            t++;
        } else if (after_star != pattern.npos) {
            p = after_star;
            t = ++star_end;
        } else {
            return false;
        }
    }
    // The text is used up, so only stars may be left, as they can stand for nothing.
    return pattern.find_first_not_of('*', p) == pattern.npos;
}

Result<PathGlob> PathGlob::compile(std::string_view pattern) {
    if (pattern.size() > 4096) return fail("PatternTooLong");
    PathGlob glob;
    // Without a slash the pattern is held against the last component alone. Read before the slash
    // at the end goes, so "build/" still means the whole path.
    glob.whole_path_ = pattern.contains('/');
    if (glob.whole_path_ && pattern.ends_with('/')) pattern.remove_suffix(1);
    for (std::string_view component : split(pattern, '/')) glob.components_.emplace_back(component);
    return glob;
}

bool PathGlob::matches(std::string_view path) const {
    if (!whole_path_) {
        path = trim(path, "/");
        // Without a slash rfind() gives npos, and npos + 1 is 0: the whole path is the name.
        return wildcard_match(components_[0], path.substr(path.rfind('/') + 1));
    }
    // As above, with components for bytes and `**` for the star.
    size_t p = 0, at = 0;
    // One past the size means that no `**` was seen. The size itself is a valid value, for a
    // pattern that ends in `**`.
    size_t after_star = components_.size() + 1, star_end = 0;
    auto component_end = [&](size_t start) { return std::min(path.find('/', start), path.size()); };
    while (at < path.size()) {
        size_t end = component_end(at);
        if (p < components_.size() && components_[p] == "**") {
            after_star = ++p;
            star_end = at;
        } else if (p < components_.size() && wildcard_match(components_[p], path.substr(at, end - at))) {
            p++;
            at = end + 1;
        } else if (after_star <= components_.size()) {
            p = after_star;
            // The `**` takes one more component, and matching starts again behind it.
            at = star_end = component_end(star_end) + 1;
        } else {
            return false;
        }
    }
    while (p < components_.size() && components_[p] == "**") p++;
    return p == components_.size();
}

namespace {

// Nothing for an unknown name, which makes the whole pattern malformed. The byte is unsigned
// because the functions of <cctype> don't accept negative values other than EOF.
std::optional<bool> in_posix_class(std::string_view name, unsigned char c, bool ignore_case) {
    if (name == "alnum") return std::isalnum(c);
    if (name == "alpha") return std::isalpha(c);
    if (name == "blank") return c == ' ' || c == '\t';
    if (name == "cntrl") return std::iscntrl(c);
    if (name == "digit") return std::isdigit(c);
    if (name == "graph") return std::isgraph(c);
    if (name == "lower") return std::islower(c) || (ignore_case && std::isupper(c));
    if (name == "print") return std::isprint(c);
    if (name == "punct") return std::ispunct(c);
    if (name == "space") return std::isspace(c);
    if (name == "upper") return std::isupper(c) || (ignore_case && std::islower(c));
    if (name == "xdigit") return std::isxdigit(c);
    return {};
}

// Remembers two stars: one that stays within a folder in path mode, and the last `**` that stands
// for folders. The positions are members and aren't reset, so an object is good for one run.
class GitMatcher {
public:
    GitMatcher(std::string_view pattern, std::string_view text, GitGlob options)
        : pattern_(pattern), text_(text), options_(options) {}

    // A step is paid at the start and after each return to a star. The budget belongs to the
    // caller and can span several matches; once it is used up it stays at 0, and later ones stop
    // at once.
    GlobMatch run(int& steps) {
        if (steps-- <= 0) return stop(steps);
        while (t_ < text_.size() || p_ < pattern_.size()) {
            if (p_ < pattern_.size() && pattern_[p_] == '*') {
                star();
                continue;
            }
            if (p_ < pattern_.size() && t_ < text_.size()) {
                // Moves both positions on even when the byte doesn't fit; go_back() then sets them
                // anew.
                std::optional<bool> matched = one();
                if (!matched) return GlobMatch::aborted;
                if (*matched) continue;
            }
            if (!go_back()) return GlobMatch::no;
            if (steps-- <= 0) return stop(steps);
        }
        return GlobMatch::yes;
    }

private:
    // A star that may take more text: where the pattern goes on, and where the star ends so far.
    struct Star {
        size_t pattern, text;
    };

    static GlobMatch stop(int& steps) {
        steps = 0;
        return GlobMatch::aborted;
    }

    void star() {
        size_t end = std::min(pattern_.find_first_not_of('*', p_), pattern_.size());
        // Only two or more stars that fill a whole component stand for folders. In path mode "a**"
        // acts like "a*".
        bool folders = options_.is_path && end - p_ > 1 && (p_ == 0 || pattern_[p_ - 1] == '/') &&
                       (end == pattern_.size() || pattern_[end] == '/');
        if (!folders) {
            within_ = Star{p_ = end, t_};
            return;
        }
        // What stood before the `**` has matched, so an earlier star needn't grow any more.
        within_.reset();
        if (end == pattern_.size()) {
            p_ = end;
            t_ = text_.size();
        } else {
            across_ = Star{p_ = end + 1, t_};
        }
    }

    // The last star takes one byte more, or the last `**` one folder more.
    bool go_back() {
        // In path mode the star can't take a slash. When it can't grow, it is dropped, and the
        // last `**` gets its turn.
        if (within_ && within_->text < text_.size() && !(options_.is_path && text_[within_->text] == '/')) {
            p_ = within_->pattern;
            t_ = ++within_->text;
            return true;
        }
        within_.reset();
        if (!across_) return false;
        size_t slash = text_.find('/', across_->text);
        if (slash == text_.npos) return false;
        p_ = across_->pattern;
        t_ = across_->text = slash + 1;
        return true;
    }

    bool same(unsigned char a, unsigned char b) const {
        return a == b || (options_.ignore_case && std::tolower(a) == std::tolower(b));
    }

    // Whether the next byte of the text is what the pattern asks for; nothing for a malformed pattern.
    std::optional<bool> one() {
        char c = text_[t_];
        bool slash = options_.is_path && c == '/';
        bool matched;
        switch (pattern_[p_]) {
            case '?': matched = !slash; break;
            case '[': {
                std::optional<bool> found = set(static_cast<unsigned char>(c));
                if (!found) return {};
                matched = *found && !slash;
                break;
            }
            case '\\':
                // A backslash at the end escapes nothing, so the pattern is malformed.
                if (++p_ == pattern_.size()) return {};
                [[fallthrough]];
            default: matched = same(c, pattern_[p_]);
        }
        p_++;
        t_++;
        return matched;
    }

    // Whether the set that starts here holds the byte. Moves on to its closing bracket.
    std::optional<bool> set(unsigned char c) {
        size_t at = p_ + 1;
        // Gives 0 behind the end, so that looking ahead needs no checks of its own. The loop turns
        // down a set that isn't closed.
        auto byte = [&](size_t i) {
            return i < pattern_.size() ? static_cast<unsigned char>(pattern_[i]) : 0;
        };
        bool negated = byte(at) == '!' || byte(at) == '^';
        if (negated) at++;
        bool found = false;
        // A closing bracket in the first place is a member, as in "[]a]", and doesn't end the set.
        for (size_t first = at; at == first || byte(at) != ']'; at++) {
            if (at >= pattern_.size()) return {};
            if (byte(at) == '[' && byte(at + 1) == ':') {
                size_t end = pattern_.find(":]", at + 2);
                if (end == pattern_.npos) return {};
                std::optional<bool> member =
                    in_posix_class(pattern_.substr(at + 2, end - at - 2), c, options_.ignore_case);
                if (!member) return {};
                found |= *member;
                // On the bracket of ":]"; the loop's step then moves behind it. In "[[:digit:]]"
                // that goes from 9 to the closing bracket at 10.
                at = end + 1;
                continue;
            }
            if (byte(at) == '\\') at++;
            unsigned char low = byte(at), high = low;
            // A hyphen right before the closing bracket is a member itself: "[a-]" holds "a" and
            // "-".
            if (byte(at + 1) == '-' && at + 2 < pattern_.size() && byte(at + 2) != ']') {
                at += 2;
                if (byte(at) == '\\') at++;
                high = byte(at);
            }
            auto in_range = [&](int one) { return one >= low && one <= high; };
            // Both cases of the byte are tried, as a range may hold either: "[A-Z]" takes "b"
            // through "B" when case is ignored.
            found |= in_range(c) ||
                     (options_.ignore_case && (in_range(std::tolower(c)) || in_range(std::toupper(c))));
        }
        p_ = at;
        return found != negated;
    }

    std::string_view pattern_, text_;
    GitGlob options_;
    size_t p_ = 0, t_ = 0;
    std::optional<Star> within_, across_;
};

}  // namespace

// Aborted means a malformed pattern or a spent budget; the caller's steps are lowered by what was
// used.
GlobMatch git_glob_match(std::string_view pattern, std::string_view text, GitGlob options, int& steps) {
    return GitMatcher(pattern, text, options).run(steps);
}

}  // namespace zelk
