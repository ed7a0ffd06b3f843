#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

Tool json_query_tool();  // one value of a JSON file
Tool diff_files_tool();  // how two files differ, or a file and a text

}  // namespace zelk::tools
