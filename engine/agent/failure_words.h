#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::agent {

// What the person reads about work that failed: "Request failed: provider response ended before completion".
// Some errors have a sentence of their own.
std::string failure_notice(std::string_view what_failed, const Error& error);

}  // namespace zelk::agent
