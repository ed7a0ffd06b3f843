#pragma once
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

// A number as it was written, without the rounding of floating ones: 0.1 is a tenth.
class Decimal {
public:
    // JSON's form of a number. InvalidNumber; NumberLimitExceeded beyond 4096 digits or 10^1000000.
    static Result<Decimal> read(std::string_view text);

    bool is_integer() const { return exponent_ >= 0; }
    bool is_zero() const { return digits_ == "0"; }
    bool is_negative() const { return negative_; }
    std::strong_ordering operator<=>(const Decimal& other) const;
    bool operator==(const Decimal& other) const = default;

    // False as well where finding out would take too long.
    bool is_multiple_of(const Decimal& unit) const;

private:
    std::string digits_ = "0";  // neither leading nor trailing zeros
    int64_t exponent_ = 0;
    bool negative_ = false;
};

}  // namespace zelk
