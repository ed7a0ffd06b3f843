/*
 * Reads decimal numbers exactly and compares them or tests them for multiples. `read` brings each
 * value to one form, digits without zeros at either end times a power of ten, and the other
 * operations rely on it: equality compares members, and ordering compares digits as strings. Only
 * the multiple test needs big integers, and those come from OpenSSL.
 */
#include "base/text/decimal.h"

#include <openssl/bn.h>

#include <algorithm>
#include <memory>

#include "base/text/ascii.h"

namespace zelk {
namespace {

constexpr size_t kMostDigits = 4096, kMostDividedDigits = 8192;
constexpr int64_t kMostExponent = 1'000'000;

struct FreeNumber {
    void operator()(BIGNUM* number) const { BN_free(number); }
    void operator()(BN_CTX* context) const { BN_CTX_free(context); }
};
using BigNumber = std::unique_ptr<BIGNUM, FreeNumber>;

// BN_dec2bn allocates the number because the pointer is null. After a failure it stays null, which
// is_multiple_of checks for.
BigNumber big_number(const std::string& digits) {
    BIGNUM* number = nullptr;
    BN_dec2bn(&number, digits.c_str());
    return BigNumber(number);
}

}  // namespace

Result<Decimal> Decimal::read(std::string_view text) {
    if (text.size() > kMostDigits) return fail("NumberLimitExceeded");
    Decimal number;
    size_t at = 0;
    // Whole and fractional digits are appended to the same string; the returned count tells later
    // how many stood behind the point.
    auto digits = [&](std::string& into) {
        const size_t begin = at;
        while (at < text.size() && is_digit(static_cast<unsigned char>(text[at]))) into += text[at++];
        return at - begin;
    };
    auto skip = [&](std::string_view any) {
        const bool there = at < text.size() && any.find(text[at]) != std::string_view::npos;
        at += there;
        return there;
    };
    number.digits_.clear();
    number.negative_ = skip("-");
    const size_t whole = digits(number.digits_);
    if (whole == 0 || (whole > 1 && number.digits_[0] == '0')) return fail("InvalidNumber");
    size_t fraction = 0;
    if (skip(".") && (fraction = digits(number.digits_)) == 0) return fail("InvalidNumber");
    int64_t exponent = 0;
    if (skip("eE")) {
        // Takes one sign at most: in "1e+-5" the minus is left over, no digits follow, and the
        // number is invalid.
        const bool below = !skip("+") && skip("-");
        std::string power;
        if (digits(power) == 0) return fail("InvalidNumber");
        // Held just above the limit, so an exponent of any length can't overflow and is still
        // refused below.
        for (char digit : power) exponent = std::min(exponent * 10 + (digit - '0'), kMostExponent + 1);
        if (exponent > kMostExponent) return fail("NumberLimitExceeded");
        if (below) exponent = -exponent;
    }
    if (at != text.size()) return fail("InvalidNumber");

    // Turns the "005" of 0.05 into "5". If only zeros were there, nothing is left, and the default
    // zero is returned without sign or exponent, so that -0.00e5 equals 0.
    number.digits_.erase(0, number.digits_.find_first_not_of('0'));
    if (number.digits_.empty()) return Decimal();
    const size_t kept = number.digits_.find_last_not_of('0') + 1;
    // 12.50e3 has the digits 1250, two of them fractional, and loses one zero: 3 - 2 + 1 makes it
    // 125 times 10^2.
    number.exponent_ =
        exponent - static_cast<int64_t>(fraction) + static_cast<int64_t>(number.digits_.size() - kept);
    number.digits_.resize(kept);
    // Checked again, as the fraction moves the exponent: 0.1e-1000000 passes the first check and
    // ends at -1000001.
    if (std::abs(number.exponent_) > kMostExponent) return fail("NumberLimitExceeded");
    return number;
}

std::strong_ordering Decimal::operator<=>(const Decimal& other) const {
    if (negative_ != other.negative_) return other.negative_ <=> negative_;
    std::strong_ordering size = std::strong_ordering::equal;
    if (is_zero() || other.is_zero()) {
        size = !is_zero() <=> !other.is_zero();
    } else {
        // Compares where the first digit stands: 9.5 is 95 times 10^-1 and gives 1, while 10 is 1
        // times 10^1 and gives 2.
        size = exponent_ + static_cast<int64_t>(digits_.size()) <=>
               other.exponent_ + static_cast<int64_t>(other.digits_.size());
        // With the first digits at the same place, string order is number order: "949" comes
        // before "95", as 9.49 does before 9.5.
        if (size == std::strong_ordering::equal) size = digits_ <=> other.digits_;
    }
    return negative_ ? 0 <=> size : size;
}

bool Decimal::is_multiple_of(const Decimal& unit) const {
    if (unit.is_zero()) return false;
    if (is_zero()) return true;
    // Both are brought to the smaller exponent, so whole numbers can be divided: 3e20 by 0.3
    // becomes 3 with 21 zeros by 3. The sign is left out, as it doesn't change whether there is a
    // rest.
    const int64_t shift = exponent_ - unit.exponent_;
    const std::string& longer = shift > 0 ? digits_ : unit.digits_;
    // Has to come before the zeros are made, since two exponents can lie two million apart.
    if (longer.size() + static_cast<size_t>(std::abs(shift)) > kMostDividedDigits) return false;
    const std::string zeros(static_cast<size_t>(std::abs(shift)), '0');
    const BigNumber value = big_number(shift > 0 ? digits_ + zeros : digits_);
    const BigNumber divisor = big_number(shift > 0 ? unit.digits_ : unit.digits_ + zeros);
    const BigNumber rest(BN_new());
    const std::unique_ptr<BN_CTX, FreeNumber> context(BN_CTX_new());
    return value && divisor && rest && context &&
           BN_mod(rest.get(), value.get(), divisor.get(), context.get()) == 1 && BN_is_zero(rest.get());
}

}  // namespace zelk
