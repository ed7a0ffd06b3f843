#pragma once
#include <string>
#include <string_view>

namespace zelk {

// Where a program lies that the PATH knows, in an absolute folder; empty: nowhere.
std::string program_on_path(std::string_view name);

}  // namespace zelk
