#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace zelk {

// One word that a POSIX shell reads back as exactly this text.
std::string shell_quote(std::string_view text);

// The words of a command line, each quoted where it must be, with a blank between.
std::string shell_join(const std::vector<std::string>& words);

}  // namespace zelk
