/*
 * Adds up token counts without overflow, and estimates tokens from text that comes in pieces.
 */
#include "engine/conversation/usage.h"

namespace zelk::conversation {

uint64_t saturating_sum(uint64_t a, uint64_t b) { return a > UINT64_MAX - b ? UINT64_MAX : a + b; }

void add_usage(UsageRecord& total, const UsageRecord& used) {
    // A count that used lacks leaves the total as it was, so an unknown count doesn't turn into 0.
    for (auto count : {&UsageRecord::input, &UsageRecord::output, &UsageRecord::cache_read,
                       &UsageRecord::cache_write, &UsageRecord::reasoning})
        if (used.*count) total.*count = saturating_sum((total.*count).value_or(0), *(used.*count));
}

// word_ outlives the call, so a word split between two pieces still counts as one.
void TokenEstimate::add(std::string_view piece) {
    for (char c : piece) {
        if (c == ' ' || (c >= '\t' && c <= '\r')) {
            whole_ = tokens();
            word_ = 0;
        } else {
            ++word_;
        }
    }
}

}  // namespace zelk::conversation
