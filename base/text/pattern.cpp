/*
 * Compiles patterns with RE2 and searches with them. Both ways to compile first pass the pattern
 * through a parser of its dialect, and RE2 sees only what that wrote. The compiled form is
 * constant and shared, so copies of a `Pattern` use the same one.
 */
#include "base/text/pattern.h"

#include <re2/re2.h>

#include "base/text/pattern_syntax.h"
#include "base/text/utf8.h"

namespace zelk {
namespace {

constexpr size_t kLongestPattern = 1024;

RE2::Options quiet() {
    RE2::Options options;
    options.set_log_errors(false);
    return options;
}

}  // namespace

Result<Pattern> Pattern::compile(std::string_view pattern, Options options) {
    if (pattern.size() > kLongestPattern) return fail("PatternTooLong");
    SearchSyntax syntax = read_search_pattern(pattern);
    if (syntax.refusal) return fail("InvalidPattern");
    RE2::Options re2 = quiet();
    re2.set_case_sensitive(!options.ignore_case);
    re2.set_never_nl(options.by_line);
    // The flag before the pattern decides what line feeds mean: (?m) lets ^ and $ match at each
    // line, (?s) lets a dot match a line feed.
    auto compiled = std::make_shared<RE2>((options.by_line ? "(?m)" : "(?s)") + syntax.re2, re2);
    if (!compiled->ok()) return fail("PatternTooLong", compiled->error());
    return Pattern(std::move(compiled));
}

Result<Pattern> Pattern::compile_form(std::string_view pattern) {
    std::string syntax = TRY(read_form_pattern(pattern));
    RE2::Options re2 = quiet();
    re2.set_max_mem(64 << 20);  // a letter is many ranges, and a field may ask for a thousand of them
    auto compiled = std::make_shared<RE2>(syntax, re2);
    if (!compiled->ok()) return fail("LimitExceeded", compiled->error());
    return Pattern(std::move(compiled));
}

bool Pattern::found_in(std::string_view text) const {
    // This relies on the converted text passing is_utf8, or the call would repeat without end.
    if (!is_utf8(text)) return found_in(to_valid_utf8(text));
    return compiled_->Match(text, 0, text.size(), RE2::UNANCHORED, nullptr, 0);
}

size_t Pattern::next_line(std::string_view text, size_t from) const {
    re2::StringPiece match;
    if (from >= text.size() || !compiled_->Match(text, from, text.size(), RE2::UNANCHORED, &match, 1))
        return text.npos;
    size_t at = match.data() - text.data();
    // "^$" over "a\n" matches at 2, behind the last line feed.
    if (at == text.size() && text.ends_with('\n'))
        return text.npos;  // no line comes after the last line feed
    // In "ab\ncd" a match at 4 finds the line feed at 2, so the line starts at 3. The search
    // begins before the match, because an empty match on a line feed belongs to the line which
    // that ends. Without a line feed, npos + 1 gives 0.
    return at == 0 ? 0 : text.rfind('\n', at - 1) + 1;
}

}  // namespace zelk
