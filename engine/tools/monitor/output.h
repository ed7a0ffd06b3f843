#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/text/pattern.h"

namespace zelk::tools::monitor {

// Looks for the first line that a pattern matches, in output that comes in pieces.
class LineMatcher {
public:
    explicit LineMatcher(std::optional<Pattern> pattern) : pattern_(std::move(pattern)) {}

    // That line. `last`: no more output comes, so that what is left is a line too.
    std::optional<std::string> find(std::string_view bytes, bool last);

private:
    bool matches(std::string_view line) const;

    std::optional<Pattern> pattern_;  // none: nothing matches
    std::string begun_;               // a line without its end, up to a limit
};

// Its first lines, 20 and 2 KiB at most, and how many follow.
std::string summary(std::string_view output);

}  // namespace zelk::tools::monitor
