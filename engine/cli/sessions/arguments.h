#pragma once
#include <string>

#include "base/error.h"

namespace zelk::cli {

// The session whose folder in the store an absolute path names: its id. NotSessionFolder.
Result<std::string> session_of_folder(const std::string& path);

}  // namespace zelk::cli
