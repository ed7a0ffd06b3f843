#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

enum class When { now, done };

// A call in one line for people: "Reading src/main.c", "Ran make test". `tool` is null when there is none of
// that name. What comes from the call is printable; paths in the workspace are relative.
std::string call_title(const Tool* tool, const ToolCall& call, std::string_view workspace_root,
                       When when = When::now);

// What the call is about, of its arguments; nothing when they don't say.
std::optional<std::string> call_subject(const Tool& tool, json::Value arguments);

}  // namespace zelk::tools
