#pragma once
#include <string>

#include "base/error.h"

namespace zelk::tools::remote {

// Why the path couldn't be opened, for people: where a link is to blame, which one.
std::string why_not_opened(const std::string& path, const Error& error);

}  // namespace zelk::tools::remote
