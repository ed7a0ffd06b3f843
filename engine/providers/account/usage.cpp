/*
 * Adds up usage figures so that a huge count from outside stays at the maximum instead of turning
 * small.
 */
#include "engine/providers/account/usage.h"

#include <limits>

namespace zelk::providers {
namespace {

// Unsigned addition wraps, so a sum below one of its operands has overflowed: the maximum plus 1
// gives 0, and the maximum is returned.
uint64_t saturating_sum(uint64_t a, uint64_t b) {
    uint64_t sum = a + b;
    return sum < a ? std::numeric_limits<uint64_t>::max() : sum;
}

}  // namespace

uint64_t UsageTotals::tokens() const {
    return saturating_sum(saturating_sum(input, output), saturating_sum(cache_read, cache_write));
}

UsageTotals& UsageTotals::operator+=(const UsageTotals& other) {
    // A count added to UsageTotals must be listed here too, or it is left out of sums.
    for (auto count :
         {&UsageTotals::requests, &UsageTotals::input, &UsageTotals::output, &UsageTotals::cache_read,
          &UsageTotals::cache_write, &UsageTotals::reasoning, &UsageTotals::errors, &UsageTotals::timed})
        this->*count = saturating_sum(this->*count, other.*count);
    for (auto sum : {&UsageTotals::spend, &UsageTotals::first_token_ms, &UsageTotals::tokens_per_s})
        this->*sum += other.*sum;
    return *this;
}

}  // namespace zelk::providers
