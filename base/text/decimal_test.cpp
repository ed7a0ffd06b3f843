/*
 * Tests reading, ordering and divisibility of decimals, with values where a floating-point number
 * would round or overflow.
 */
#include "base/text/decimal.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

// For valid text only; the refused forms go through Decimal::read directly.
Decimal number(std::string_view text) { return Decimal::read(text).value(); }

TEST(Decimal, ReadsWhatJsonCallsANumber) {
    for (std::string_view text : {"", "-", "+1", "01", "1.", ".5", "1e", "1e+", "1x", "0x10", "--1"})
        EXPECT_EQ(Decimal::read(text).error(), "InvalidNumber") << text;
    EXPECT_EQ(Decimal::read("1e1000001").error(), "NumberLimitExceeded");
    // This exponent doesn't fit into 64 bits, so it shows that reading stops counting at the
    // limit.
    EXPECT_EQ(Decimal::read("1e99999999999999999999").error(), "NumberLimitExceeded");
    // Different spellings of a value have to end in the same members, because equality compares
    // those.
    EXPECT_EQ(number("-0.00e5"), number("0"));
    EXPECT_EQ(number("10.0"), number("1e1"));
    EXPECT_TRUE(number("10.0").is_integer());
    EXPECT_FALSE(number("1e-1").is_integer());
}

TEST(Decimal, ComparesExactly) {
    const std::string_view ordered[] = {"-1e3", "-9.5", "-9.49", "0",   "0.09999999999999999999",  "0.1",
                                        "9.49", "9.5",  "10",    "1e3", "1000.0000000000000000001"};
    // Each pair is compared in both directions, and each value with itself; the order of the
    // indexes is the expected result.
    for (size_t i = 0; i < std::size(ordered); ++i)
        for (size_t j = 0; j < std::size(ordered); ++j)
            EXPECT_EQ(number(ordered[i]) <=> number(ordered[j]), i <=> j) << ordered[i] << ' ' << ordered[j];
}

TEST(Decimal, KnowsMultiples) {
    EXPECT_TRUE(number("19.99").is_multiple_of(number("0.01")));
    EXPECT_FALSE(number("19.999").is_multiple_of(number("0.01")));
    EXPECT_TRUE(number("-9").is_multiple_of(number("3")));
    EXPECT_TRUE(number("3e20").is_multiple_of(number("0.3")));
    EXPECT_FALSE(number("0").is_multiple_of(number("0")));
    // Truly a multiple, but 3 with 9000 zeros is beyond the 8192 digits that are divided, so the
    // answer is false.
    EXPECT_FALSE(number("3e9000").is_multiple_of(number("3"))) << "too large to find out";
}

}  // namespace
}  // namespace zelk
