#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "engine/tools/tool.h"

namespace zelk::tools {

enum class When { now, done };

// A call in one line for people: "Reading src/main.c", "Ran make test". `tool` is null when there is none of
// that name. What comes from the call is printable; paths in the workspace are relative.
// `target`: what the call goes on with, where only the session knows that: the command of a shell that runs,
// the subagents that are waited for.
std::string call_title(const Tool* tool, const ToolCall& call, std::string_view workspace_root,
                       When when = When::now, const std::string& target = {});
// The same of a call of an earlier turn; the tool may be gone since (null: all are). `result`: null without.
std::string past_title(const std::vector<Tool>* tools, const ToolCall& call, std::string_view workspace_root,
                       const ToolResult* result);

// What the call is about, of its arguments; nothing when they don't say.
std::optional<std::string> call_subject(const Tool& tool, json::Value arguments);

// "Running make", on another machine: "Running on remote make".
std::string_view place_words(policy::CommandAction::Placement placement);  // "on remote"; empty: here
std::string placed_title(std::string title, policy::CommandAction::Placement placement);

}  // namespace zelk::tools
