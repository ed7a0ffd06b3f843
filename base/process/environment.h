#pragma once
#include <string>
#include <string_view>

namespace zelk {

// Its value; empty when it isn't set.
std::string_view environment_variable(const char* name);

// Where the executable of this process lies; empty when the system doesn't say.
const std::string& own_program();

}  // namespace zelk
