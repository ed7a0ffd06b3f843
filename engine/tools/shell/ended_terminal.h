#pragma once
#include <optional>
#include <string>

#include "engine/tools/tool.h"

namespace zelk::terminal {
class Terminals;
}

namespace zelk::tools::shell {

// What the model gets of a terminal that has ended, also one of an earlier process of its session: all that
// it printed is still there, its program isn't. Nothing: there was none of that name.
std::optional<ToolOutput> ended_terminal(terminal::Terminals& terminals, const std::string& id,
                                         const ToolContext& context);

}  // namespace zelk::tools::shell
