#pragma once
#include <string>
#include <string_view>

namespace zelk::app {

// TeX as one line of readable text: "\frac{a}{b} \leq x^2" is "a/b ≤ x²".
std::string math_text(std::string_view tex);

}  // namespace zelk::app
