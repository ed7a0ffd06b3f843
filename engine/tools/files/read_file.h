#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

class SeenFiles;

// Shows one file, in the workspace or anywhere else: numbered lines, or the image itself. `seen` hears what
// it held.
Tool read_file_tool(std::shared_ptr<SeenFiles> seen = {});

}  // namespace zelk::tools
