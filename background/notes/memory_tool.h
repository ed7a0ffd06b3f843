#pragma once
#include <string>
#include <string_view>

#include "background/notes/memories.h"
#include "base/json/json.h"

namespace zelk::background {

// Lists, searches, adds and changes memories as `arguments` say: the agent's tool `memory_manage`, and what
// `zelk memory` does. `folder`: where the work goes on. The error's text is a sentence.
Result<std::string> run_memory_tool(Database& database, json::Value arguments, std::string_view folder);

}  // namespace zelk::background
