#pragma once
#include <string>
#include <string_view>

namespace zelk::conversation {

// Of what the model read in place of a call's output.

// Why the call was refused, by the person, the rules, the review or a hook, and what the review advises.
// Empty: it may have run.
std::string refusal_in(std::string_view output);
// What the safety review said of a call that it held; empty for any other.
std::string review_advice(std::string_view output);

}  // namespace zelk::conversation
