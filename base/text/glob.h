#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk {

// `*` for any run of bytes, `?` for any one; everything else stands for itself.
bool wildcard_match(std::string_view pattern, std::string_view text);

// Chooses files by their path: `*.py` at any depth, `src/*.py` directly in src, `src/**/*.py` anywhere in it.
// `*` and `?` never match a slash, `**` as a whole component stands for any number of them.
class PathGlob {
public:
    static Result<PathGlob> compile(std::string_view pattern);  // PatternTooLong above 4096 bytes
    bool matches(std::string_view path) const;

private:
    std::vector<std::string> components_;
    bool whole_path_{};
};

// The patterns of ignore files and of conditions in git's configuration, by git's own rules.
struct GitGlob {
    bool is_path = true;  // wildcards stop at slashes, `**` doesn't
    bool ignore_case = false;
};
enum class GlobMatch {
    no,
    yes,
    aborted  // the steps are used up, or the pattern is malformed
};
inline constexpr int kGlobSteps = 20'000;
GlobMatch git_glob_match(std::string_view pattern, std::string_view text, GitGlob options, int& steps);

}  // namespace zelk
