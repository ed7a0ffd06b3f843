#pragma once
#include "engine/agent/context/project_instructions.h"

namespace zelk::agent {

// What the context keeps of a session from turn to turn, so that nothing is read or told twice.
struct ContextMemory {
    Instructions instructions;  // as last read
    Texts told;                 // notices that the user has seen
};

}  // namespace zelk::agent
