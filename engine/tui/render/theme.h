#pragma once
#include <string_view>

#include "engine/tui/render/line.h"

namespace zelk::tui {

// The colours of everything, by purpose. Fields are added as rooms need them, with the names of the theme
// files.
struct Theme {
    std::string_view name;
    bool dark{};
    Style text, dim, accent, success, warning, error, heading, link, code, quote, border, selection;
    Style added, removed;  // lines of a diff
    Style syntax_keyword, syntax_string, syntax_number, syntax_comment, syntax_type, syntax_function;
};

const Theme& built_in_theme(bool dark);

}  // namespace zelk::tui
