#pragma once
#include "background/crew/relay.h"

namespace zelk::background {

// What a leg came to: by the block at the end of the answer, the role, and what was really done.
struct EndedLeg {
    RelayStep step;
    RoleKind kind{};
    RunEnd run;
    std::vector<std::string> changed_files;
    uint64_t ms{};
};
RelayLeg leg_from_run(EndedLeg ended);

// Why a teammate didn't finish, as the crew's pages tell it; empty: they did, or were stopped.
std::string problem_of(const RunEnd& run, bool read_only);

}  // namespace zelk::background
