/*
 * Feeds arbitrary input to both dialects and checks that the parts agree: a refused pattern must
 * not compile, and an accepted one must find the same lines in the whole text as line by line.
 */
#include <cstdint>

#include "base/text/line_diff.h"
#include "base/text/pattern.h"
#include "base/text/pattern_refusal.h"
#include "base/text/utf8.h"
#include "tests/require.h"

using namespace zelk;

// The first line is the pattern, the rest the text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string input = to_valid_utf8({reinterpret_cast<const char*>(data), size});
    // next_line wants no carriage returns at the ends of lines, while split_lines would drop them.
    std::erase(input, '\r');
    std::string_view pattern = std::string_view(input).substr(0, input.find('\n'));
    std::string_view text = std::string_view(input).substr(std::min(pattern.size() + 1, input.size()));

    // The result doesn't matter; this only has to come to an end without a crash.
    if (Result<Pattern> form = Pattern::compile_form(pattern)) form->found_in(text);
    Result<Pattern> search = Pattern::compile(pattern, {.by_line = true});
    if (std::optional<PatternRefusal> refusal = refuse_pattern(pattern)) {
        require(!search && refusal->offset < pattern.size());
        require(is_utf8(explain_search_refusal(pattern, *refusal)));
        explain_until_refusal(pattern, *refusal);
        return 0;
    }
    // Length is the only reason for which a pattern that wasn't refused may fail.
    require(search || pattern.size() > 1024);
    if (!search) return 0;
    // Searching the whole text finds the same lines as asking each.
    size_t at = 0;
    for (std::string_view line : split_lines(text)) {
        size_t start = line.data() - text.data();
        if (!search->found_in(line)) continue;
        require(search->next_line(text, at) == start);
        // The next search starts behind this line's feed. For a last line without one, npos is cut
        // to size - 1, and `at` becomes the size.
        at = std::min(text.find('\n', start), text.size() - 1) + 1;
    }
    require(search->next_line(text, at) == text.npos);
    return 0;
}
