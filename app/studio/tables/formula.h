#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Formulas as texts: their tokens, their steps, and what becomes of their references when cells move.
namespace zelk::app {

enum class CellError : uint8_t { value, div, error, cycle, limit, ref, name };
std::string_view error_text(CellError error);  // "#VALUE!" and so on

struct CellRef {
    uint32_t row = 0, column = 0;
    bool row_absolute = false, column_absolute = false;
};

struct FormulaToken {
    enum Kind : uint8_t { number, text, cell, name, operation };
    Kind kind = operation;
    char operation_sign = 0;
    uint32_t begin = 0, end = 0;  // in the formula
    double value = 0;
    CellRef ref;
};
// Of what follows the "="; the tokens up to the fault where there is one.
std::optional<CellError> tokenize_formula(std::string_view formula, std::vector<FormulaToken>& tokens);

// A formula in the order in which it is worked out: each step takes its values from a stack and leaves one.
struct FormulaStep {
    enum Kind : uint8_t { number, text, cell, range, negate, add, subtract, multiply, divide, call };
    enum Function : uint8_t { sum, average, min, max, count };
    Kind kind = number;
    Function function = sum;
    uint32_t arguments = 0;  // of a call
    double value = 0;
    uint32_t begin = 0, end = 0;  // a text's place in the formula, with quotes
    uint32_t row = 0, column = 0, last_row = 0, last_column = 0;  // of a cell or a range
};
std::optional<CellError> parse_formula(std::string_view formula, const std::vector<FormulaToken>& tokens,
                                       std::vector<FormulaStep>& steps);

// How rows or columns went to other places.
class ReferenceShift {
public:
    using Run = std::pair<size_t, size_t>;  // the first one, and how many
    static ReferenceShift inserted(bool columns, size_t at, size_t count);
    static ReferenceShift deleted(bool columns, std::vector<Run> runs);  // in order, apart from each other

    // The formula, its "=" included, with references that follow their cells.
    std::string apply(std::string_view formula) const;

private:
    struct Gone {
        size_t begin, end, before;  // `before`: how many went before it
    };
    const Gone* gone_before(size_t index) const;

    bool columns_ = false;
    size_t at_ = SIZE_MAX, count_ = 0;
    std::vector<Gone> gone_;
};

// The row with what `change` makes of its formulas; nothing where they stay as they are.
std::optional<std::string> with_formulas(std::string_view row, char delimiter,
                                         const std::function<std::string(std::string_view)>& change);

// For a row that went elsewhere: references to itself go with it.
std::string move_own_references(std::string_view formula, size_t from, size_t to);

}  // namespace zelk::app
