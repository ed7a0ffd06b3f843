#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

// What a command line runs, in a few words for each program: "git status", "npm run build". Left out is what
// only stands around it: assignments, wrappers like sudo, the shell's own words, filters behind a pipe.
std::vector<std::string> command_names(std::string_view command);

}  // namespace zelk::tui
