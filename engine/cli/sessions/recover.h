#pragma once
#include "engine/cli/command_table.h"

namespace zelk::cli {

// `zelk session recover ID`: copies what can be read of a damaged session into a new one.
Result<int> run_session_recover(const Invocation& invocation);

std::string resume_hint(std::string_view id);  // "resume: zelk --resume ID"

}  // namespace zelk::cli
