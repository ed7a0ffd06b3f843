#pragma once
#include "base/json/json.h"
#include "engine/conversation/choices.h"

namespace zelk::providers::wire {

// The running usage of a Chat Completions stream. Providers report it once, in every chunk, or in parts, and
// some count reasoning only in the total.
class ChatUsage {
public:
    // `final`: the counts are the last word, later ones must repeat them. InvalidChunk, ConflictingIdentity;
    // nothing changed then.
    Result<void> read(json::Value usage, bool final);
    const UsageRecord& counts() const { return counts_; }

private:
    struct Final {
        bool input{}, output{}, total{};
    };
    UsageRecord counts_;
    std::optional<uint64_t> total_;
    Final final_;
};

}  // namespace zelk::providers::wire
