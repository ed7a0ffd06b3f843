#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

// Shows one file, in the workspace or anywhere else: numbered lines, or the image itself.
Tool read_file_tool();

}  // namespace zelk::tools
