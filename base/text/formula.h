#pragma once
#include <optional>
#include <string>
#include <string_view>

// Formulas in prose, which models write in TeX.
namespace zelk {

struct Formula {
    std::string text;    // readable, as math_text() writes it
    size_t end = 0;      // behind its last sign
    bool apart = false;  // from the line that it stands in: between "$$" or "\\[" and "\\]"
};
// The one that begins there, with a dollar sign or a backslash. "$5 and $10" holds none, nor does "\\(see
// below\\)", whose brackets somebody only kept from being signs.
std::optional<Formula> formula_at(std::string_view text, size_t at);

// TeX as one line of readable text: "\frac{a}{b} \leq x^2" is "a/b ≤ x²".
std::string math_text(std::string_view tex);

// In small signs above or below the line; empty where one of its characters has none.
std::string raised_text(std::string_view text);
std::string lowered_text(std::string_view text);

}  // namespace zelk
