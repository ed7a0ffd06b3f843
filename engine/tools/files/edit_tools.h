#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

class FileChanges;

// Both work their change out before anybody is asked, and write only what was approved.
// `changes` hears what they did, so that it can be taken back; null: nobody does.
Tool write_file_tool(std::shared_ptr<FileChanges> changes = {});
Tool edit_file_tool(std::shared_ptr<FileChanges> changes = {});

}  // namespace zelk::tools
