#pragma once
#include "background/crew/relay.h"
#include "background/crew/teammate_run.h"

namespace zelk::background {

// What a leg came to: by the block at the end of the answer, the role, and what was really done.
struct EndedLeg {
    RelayStep step;
    RoleKind kind{};
    TeammateRun run;
    std::vector<std::string> changed_files;
    uint64_t ms{};
};
RelayLeg leg_from_run(EndedLeg ended);

}  // namespace zelk::background
