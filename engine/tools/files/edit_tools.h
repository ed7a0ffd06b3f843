#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

// Both work their change out before anybody is asked, and write only what was approved.
Tool write_file_tool();
Tool edit_file_tool();

}  // namespace zelk::tools
