#pragma once
#include <optional>
#include <string>

#include "engine/conversation/message.h"

namespace zelk::tools {

// Models often write a number, a yes or no, a list or an object as text. The arguments with what the tool's
// schema asks for in their place, where the text is exactly that; nothing when there is no such text. For
// tools of others, whose arguments we may not guess at (argument_repair.h does more for ours).
std::optional<std::string> typed_arguments(const std::string& schema_json, const std::string& arguments_json);
ToolCall with_typed_arguments(ToolCall call, const std::string& schema_json);

}  // namespace zelk::tools
