#pragma once
#include <cstdint>
#include <string_view>

#include "engine/conversation/choices.h"

namespace zelk::conversation {

// Adds what a call reported to a total. What was never reported stays absent; a sum that no longer fits stays
// at the largest number.
void add_usage(UsageRecord& total, const UsageRecord& used);
uint64_t saturating_sum(uint64_t a, uint64_t b);

// A cheap estimate of the tokens in a text that comes in pieces: one for every four bytes of each word.
class TokenEstimate {
public:
    void add(std::string_view piece);
    uint64_t tokens() const { return saturating_sum(whole_, (word_ + 3) / 4); }

private:
    uint64_t whole_ = 0, word_ = 0;  // tokens of finished words, bytes of the one that goes on
};

}  // namespace zelk::conversation
