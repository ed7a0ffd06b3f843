#pragma once
#include <string>
#include <string_view>

namespace zelk::app {

// TeX as one line of readable text: "\frac{a}{b} \leq x^2" is "a/b ≤ x²".
std::string math_text(std::string_view tex);

// In small signs above or below the line; empty where one of its characters has none.
std::string raised_text(std::string_view text);
std::string lowered_text(std::string_view text);

}  // namespace zelk::app
