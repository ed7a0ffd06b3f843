#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace zelk {

// Why a search pattern is refused, and where: models write patterns for bigger engines and need to be told.
struct PatternRefusal {
    enum Kind {
        inline_flags,
        word_boundary,
        counted_bound,
        lookaround,
        backreference,
        unmatched_close,
        unclosed_group,
        unclosed_class,
        nothing_to_repeat,
        needs_escape
    };
    size_t offset{};
    size_t length{};  // bytes worth quoting
    Kind kind = needs_escape;
};
std::optional<PatternRefusal> refuse_pattern(std::string_view pattern);

// The messages of the search tool and of the monitors' `until`.
std::string explain_search_refusal(std::string_view pattern, const PatternRefusal& refusal);
std::string explain_until_refusal(std::string_view pattern, const PatternRefusal& refusal);

}  // namespace zelk
