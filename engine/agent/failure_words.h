#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::agent {

struct TurnEnd;

// What the person reads about work that failed: "Request failed: provider response ended before completion".
// Some errors have a sentence of their own.
std::string failure_notice(const Error& error);
// The same for a turn that failed: where the provider refused, its own sentence.
std::string failure_notice(const TurnEnd& end);
std::string refusal_of(const TurnEnd& end);  // that sentence alone; empty: the provider didn't refuse

}  // namespace zelk::agent
