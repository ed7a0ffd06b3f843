#pragma once
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tools/answer.h"

namespace zelk::tools {

// For tools that read only inside the workspace: the real path of what the model named ("" or blank: the
// workspace itself), or the answer that says what to do instead.
std::expected<std::string, ToolOutput> resolve_tool_path(std::string_view workspace_root,
                                                         std::string_view tool, std::string_view path);

// A path that a call names, resolved as above before the call is judged: what is judged is what is read.
struct ToolPath {
    std::string given;
    std::expected<std::string, ToolOutput> real;
};
ToolPath find_tool_path(std::string_view workspace_root, std::string_view tool, std::string given);

// What is judged: looking at these places, or showing what their files hold.
enum class Shows { names, contents };
policy::Action look_action(const ToolCall& call, std::string_view workspace_root,
                           const std::vector<ToolPath>& paths, Shows shows);

// What rules are asked about for a resolved path: also the name that the model wrote, where that is another
// one in the workspace. Who forbids `vendor/**` means it whatever `vendor` links to.
std::vector<std::string> rule_targets(std::string_view workspace_root, std::string_view given,
                                      const std::string& real);

// How a path is shown: relative to the workspace ("." for itself), absolute outside.
std::string shown_path(std::string_view workspace_root, std::string_view path);

// One whole UTF-8 file of at most 4 MiB at a resolved path, or the answer that says why not.
std::expected<std::string, ToolOutput> read_text_file(std::string_view workspace_root, std::string_view tool,
                                                      const std::string& path);
// Some editors write one before the first line.
std::string_view without_byte_order_mark(std::string_view text);

}  // namespace zelk::tools
