#pragma once
#include <optional>

#include "base/error.h"
#include "engine/conversation/message.h"
#include "engine/tools/answer.h"

namespace zelk::tools {

// What is wrong with the place, the shell or the arguments that a call names, in a sentence that names them;
// nothing for other errors.
std::optional<DualText> describe_path_error(const ToolCall& call, const Error& error);

}  // namespace zelk::tools
