#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

// The model's checklist for a task of several steps, sent whole each time. It lives in the conversation
// alone.
Tool update_plan_tool();

}  // namespace zelk::tools
