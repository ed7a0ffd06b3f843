#pragma once
#include <string>
#include <string_view>

namespace zelk {

// Its value; empty when it isn't set.
std::string_view environment_variable(const char* name);

// Where the executable of this process lies, or lay before it was replaced; empty when the system doesn't
// say.
const std::string& own_program();

// The same for a command that is kept: a packed copy unpacks itself somewhere else at each start.
std::string own_program_to_keep();

}  // namespace zelk
