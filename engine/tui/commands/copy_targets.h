#pragma once
#include <span>
#include <string>
#include <vector>

namespace zelk::tui {

// A part of an answer that /copy can take by its name: "code_python", "heading_install", "list_2".
struct CopyTarget {
    std::string name, text;
};
// Of these answers, the newest first. "all", the first part, is the whole newest one.
std::vector<CopyTarget> copy_targets(std::span<const std::string> answers);

}  // namespace zelk::tui
