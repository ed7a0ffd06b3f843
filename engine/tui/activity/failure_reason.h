#pragma once
#include <string>

#include "engine/conversation/message.h"

namespace zelk::tui {

// Why a call failed, in a few words on one line; empty when nothing says it. For a command, the line of its
// output that tells most.
std::string failure_reason(const ToolCall& call, const ToolResult& result);

}  // namespace zelk::tui
