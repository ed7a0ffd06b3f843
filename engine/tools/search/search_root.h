#pragma once
#include <string>
#include <string_view>

#include "engine/tools/answer.h"

namespace zelk::tools {

inline constexpr size_t kMaxListed = 100;  // results in one output, whatever was asked for

// Where a search begins: the path as the model wrote it, and the real one.
struct SearchRoot {
    std::string given;
    Result<std::string> real;
};
SearchRoot resolve_search_root(std::string_view workspace_root, std::string_view given);

// BEFORE path (ERROR), or what to do when the operating system refuses.
ToolOutput search_failure(std::string_view tool, std::string_view before, std::string_view path,
                          const Error& error);

// TOOL: no folder at path. Or the cancellation that it was.
Result<ToolOutput> no_folder(std::string_view tool, std::string_view path, Error error);

// What is judged: looking for files (or in them) at that place.
policy::Action search_action(const ToolCall& call, std::string_view kind, std::string target);

}  // namespace zelk::tools
