#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/text/pattern_refusal.h"

namespace zelk {

// Both dialects are read by parsers of their own, which write what they accept in RE2's syntax.

struct SearchSyntax {
    std::string re2;
    std::optional<PatternRefusal> refusal;
};
SearchSyntax read_search_pattern(std::string_view pattern);

Result<std::string> read_form_pattern(std::string_view pattern);

void append_re2_literal(std::string& out, char32_t character);

}  // namespace zelk
