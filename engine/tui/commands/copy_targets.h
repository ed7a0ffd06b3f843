#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

// A part of an answer that /copy can take by its name: "code_python", "heading_install", "list_2".
struct CopyTarget {
    std::string name, text;
};
// The first is "all".
std::vector<CopyTarget> copy_targets(std::string_view answer);

}  // namespace zelk::tui
