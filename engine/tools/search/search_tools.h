#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

Tool grep_files_tool();   // lines that hold a text
Tool glob_files_tool();   // files by their paths
Tool folder_tree_tool();  // the layout of a project, with file counts

}  // namespace zelk::tools
