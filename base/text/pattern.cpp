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
    SearchSyntax syntax = read_search_pattern(pattern, options.by_line);
    if (syntax.refusal) return fail("InvalidPattern");
    RE2::Options re2 = quiet();
    re2.set_case_sensitive(!options.ignore_case);
    re2.set_never_nl(options.by_line);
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
    if (!is_utf8(text)) return found_in(to_valid_utf8(text));
    return compiled_->Match(text, 0, text.size(), RE2::UNANCHORED, nullptr, 0);
}

size_t Pattern::next_line(std::string_view text, size_t from) const {
    // A line's end stands before its carriage return, where RE2 sees none: such texts are asked line by line.
    if (compiled_->pattern().find('$') != std::string::npos && text.find('\r', from) != text.npos) {
        for (size_t start = from; start < text.size();) {
            const size_t end = std::min(text.find('\n', start), text.size());
            std::string_view line = text.substr(start, end - start);
            if (line.ends_with('\r')) line.remove_suffix(1);
            if (found_in(line)) return start;
            start = end + 1;
        }
        return text.npos;
    }
    re2::StringPiece match;
    while (from < text.size() && compiled_->Match(text, from, text.size(), RE2::UNANCHORED, &match, 1)) {
        size_t at = match.data() - text.data();
        if (at == text.size() && text.ends_with('\n')) break;  // no line comes after the last line feed
        size_t start = at == 0 ? 0 : text.rfind('\n', at - 1) + 1;
        size_t end = std::min(text.find('\n', at), text.size());
        // A carriage return at the end belongs to no line, but may have been matched.
        std::string_view line = text.substr(start, end - start);
        if (!line.ends_with('\r') || found_in(line.substr(0, line.size() - 1))) return start;
        from = end + 1;
    }
    return text.npos;
}

}  // namespace zelk
