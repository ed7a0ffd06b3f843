#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

Tool grep_files_tool();    // lines that hold a text
Tool glob_files_tool();    // files by their paths
Tool folder_tree_tool();   // the layout of a project, with file counts
Tool regex_search_tool();  // lines that match a pattern
Tool find_symbol_tool();   // where a name is defined and used
Tool file_outline_tool();  // what one file defines
Tool git_history_tool();   // commits, or who last changed which lines

}  // namespace zelk::tools
