#pragma once
#include <optional>
#include <string>

#include "engine/agent/compaction/records.h"

namespace zelk::agent {

// What earlier compactions left, out of the newest summary. One that can't be read stands as it is, and new
// records are numbered behind those that there are. `records` may be null.
Result<CompactionState> earlier_state(const std::string& summary, const SavedRecords* records);

// The conversation that earlier compactions made, when there is no room for it beside a newer one: it is
// saved whole, and only rules, status and open questions hold on until something replaces them. So what is
// kept doesn't grow for ever.
struct Folded {
    std::string conversation;                                   // as the model read it; empty: there was none
    std::string summary;                                        // that stood for what was before it
    std::optional<std::pair<std::string, std::string>> record;  // to be saved
};
Folded fold(CompactionState& state);

// The person's own words in it. What models wrote there, in quotes or not, is none of them.
Texts said_by_user(const CompactionState& state);

}  // namespace zelk::agent
