#pragma once
#include <string>
#include <vector>

namespace zelk::cli {

int run_import(const std::vector<std::string>& words);  // after "import"

}  // namespace zelk::cli
