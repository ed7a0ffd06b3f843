#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/pattern.h"

namespace zelk {

// Chooses names: "" and "*" all of them, "Bash|Edit" those two, anything else is a
// pattern to be found in them.
class NameMatcher {
public:
    // Fails with InvalidMatcher, or with MatcherTooLong above 1024 bytes.
    static Result<NameMatcher> compile(std::string_view text);

    bool matches(std::string_view name) const;

    // The names that the text spells out: all for a list, for a pattern those that stand between its
    // outermost bars. Whoever knows a thing by two names can ask for either.
    const std::vector<std::string>& names() const { return names_; }

private:
    enum class Kind { any, names, pattern } kind_ = Kind::any;
    std::vector<std::string> names_;
    std::optional<Pattern> pattern_;
};

}  // namespace zelk
