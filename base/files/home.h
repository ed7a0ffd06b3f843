#pragma once
#include <string>

#include "base/error.h"

namespace zelk {

// Where the user's things are. HOME when it is an absolute path, else the folder above ZELK_HOME, else
// nothing.
std::string home_folder();

// Zelk's own folder: ZELK_HOME without its trailing slashes, else ~/.zelk; empty when neither is known.
std::string state_folder();

// How people know that folder: "~/.zelk" or "$ZELK_HOME".
std::string_view state_folder_label();

// Whether ZELK_HOME can be used: absolute, neither the root nor HOME, not below a file.
Result<void> check_state_folder();

}  // namespace zelk
