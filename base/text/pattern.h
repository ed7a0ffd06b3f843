#pragma once
#include <memory>
#include <string_view>

#include "base/error.h"

namespace re2 {
class RE2;
}

namespace zelk {

// A compiled pattern. Matching takes time in proportion to the text, whatever the pattern; one pattern may be
// used by several threads at once.
class Pattern {
public:
    // The small dialect of searches, monitors and hooks: literals, . ^ $ ( ) (?:) | * + ? and lazy forms,
    // classes and \d \w \s \D \W \S. Fails with InvalidPattern (base/text/pattern_refusal.h says why), or
    // with PatternTooLong above 1024 bytes.
    struct Options {
        bool ignore_case = false;
        bool by_line = false;  // ^ and $ stand for the ends of a line, and nothing matches a line feed
    };
    static Result<Pattern> compile(std::string_view pattern, Options options);
    static Result<Pattern> compile(std::string_view pattern) { return compile(pattern, {}); }

    // The patterns of form fields: JSON Schema's dialect, without what needs backtracking. Fails with
    // InvalidSchema or LimitExceeded.
    static Result<Pattern> compile_form(std::string_view pattern);

    // Whether any part of the text matches. Bytes that aren't UTF-8 count as one character each.
    bool found_in(std::string_view text) const;

    // Where the next line starts, at or after the line that starts at `from`, of which a part
    // matches; npos when there is none. For patterns by line, over text that is UTF-8 and has no carriage
    // returns at the ends of its lines. Much faster than asking line by line.
    size_t next_line(std::string_view text, size_t from) const;

private:
    explicit Pattern(std::shared_ptr<const re2::RE2> compiled) : compiled_(std::move(compiled)) {}
    std::shared_ptr<const re2::RE2> compiled_;
};

}  // namespace zelk
