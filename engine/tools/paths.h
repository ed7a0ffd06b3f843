#pragma once
#include <expected>
#include <string>
#include <string_view>

#include "engine/tools/answer.h"

namespace zelk::tools {

// For tools that read only inside the workspace: the real path of what the model named ("" or blank: the
// workspace itself), or the answer that says what to do instead.
std::expected<std::string, ToolOutput> resolve_tool_path(std::string_view workspace_root,
                                                         std::string_view tool, std::string_view path);

// How a path is shown: relative to the workspace ("." for itself), absolute outside.
std::string shown_path(std::string_view workspace_root, std::string_view path);

// One whole UTF-8 file of at most 4 MiB at a resolved path, or the answer that says why not.
std::expected<std::string, ToolOutput> read_text_file(std::string_view workspace_root, std::string_view tool,
                                                      const std::string& path);

}  // namespace zelk::tools
