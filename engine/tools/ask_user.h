#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

// Lets the model ask the person, with choices, when only they can decide.
Tool ask_user_question_tool();

}  // namespace zelk::tools
