#pragma once
#include "engine/tools/tool.h"

namespace zelk::tools {

class FileChanges;
class SeenFiles;

// Both work their change out before anybody is asked, and write only what was approved.
// `changes` hears what they did, so that it can be taken back; `seen` too, and keeps write_file from undoing
// what somebody else did. Null: nobody does.
Tool write_file_tool(std::shared_ptr<FileChanges> changes = {}, std::shared_ptr<SeenFiles> seen = {});
Tool edit_file_tool(std::shared_ptr<FileChanges> changes = {}, std::shared_ptr<SeenFiles> seen = {});

}  // namespace zelk::tools
