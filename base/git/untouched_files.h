#pragma once
#include <set>
#include <string>
#include <vector>

#include "base/git/repository.h"

namespace zelk::git {

// A git that may start no filter takes files for changed that one has written, as large files that lie
// elsewhere. Those of them that look just as when a git with its filters last saw them; paths from the work
// tree on.
std::set<std::string> untouched_files(const Repository& repository, const std::vector<std::string>& modified);

}  // namespace zelk::git
