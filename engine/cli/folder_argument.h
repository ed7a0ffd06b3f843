#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::cli {

// A folder that is kept for later: as it is meant here, since what uses it runs elsewhere. Empty stays empty.
Result<std::string> folder_argument(std::string_view text);

}  // namespace zelk::cli
