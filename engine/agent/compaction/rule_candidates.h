#pragma once
#include <span>
#include <string>
#include <vector>

#include "engine/agent/compaction/work.h"

namespace zelk::agent {

// A sentence of the user that may be meant for the rest of the session: "Never push to main."
struct RuleCandidate {
    uint64_t turn{};  // 0: the one that still runs
    std::string text;
};
std::vector<RuleCandidate> find_rule_candidates(std::span<const WorkTurn> turns,
                                                std::span<const NotesEntry> known);

}  // namespace zelk::agent
