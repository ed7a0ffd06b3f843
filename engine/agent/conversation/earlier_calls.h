#pragma once
#include <vector>

#include "engine/tools/tool.h"

namespace zelk::agent {

// Providers refuse calls that a request's tools can't express, and an old conversation may hold some: of
// terminals where there is a shell now, of subagents as they were once ordered, or with their arguments in
// another wrapping. The model reads the same call as it would make it today, or a summary. Only the request
// changes, never the session.
void express_with(const tools::ToolSet& tools, std::vector<ModelMessage>& messages);

}  // namespace zelk::agent
