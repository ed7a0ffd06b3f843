#pragma once
#include <string>
#include <string_view>

namespace zelk::conversation {

// Why a call was refused, by the person, the rules, the review or a hook: of what the model read in place of
// its output. Empty: it may have run.
std::string refusal_in(std::string_view output);

}  // namespace zelk::conversation
