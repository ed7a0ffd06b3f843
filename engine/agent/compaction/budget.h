#pragma once
#include "engine/agent/context/window.h"

namespace zelk::agent {

// How much of a window a compaction leaves to what, in estimated tokens (base/text/cut.h): what a provider
// counted for the last request tells how many of its own those are.
struct CompactionBudget {
    CompactionBudget(const WindowBudget& window, std::optional<uint64_t> request,
                     std::optional<uint64_t> always_there, bool overflow, const Calibration& counted);

    std::optional<uint64_t> usable, request;
    bool over_window{};                 // the next request can't go out as it is
    uint64_t kept = UINT64_MAX;         // for turns that stay word for word
    uint64_t notes = UINT64_MAX;        // for all that stands in the place of the others, with those
    uint64_t question = UINT64_MAX;     // for a request with turns written out
    std::optional<uint64_t> free_room;  // behind the conversation as it is; none: it doesn't fit itself
};

}  // namespace zelk::agent
