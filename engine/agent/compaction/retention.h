#pragma once
#include <optional>
#include <span>

#include "engine/conversation/turn.h"

namespace zelk::agent {

// Where a compaction cuts a conversation: what is before gives way to notes, the rest stays word for word.
struct CompactionCut {
    size_t turn{};               // the first that stays; their number: none
    size_t steps{}, steering{};  // of that one, what goes all the same; its prompt stays
    uint64_t kept_tokens{};
    bool takes_anything() const { return turn > 0 || steps > 0; }
};

// Keeps the newest turns and steps that fit the budget, in tokens, of at most four turns. `open`: the last
// turn still runs, so its prompt stays in any case.
CompactionCut plan_cut(std::span<const conversation::Turn* const> turns, bool open, uint64_t budget,
                       std::optional<uint64_t> usable);

}  // namespace zelk::agent
