#pragma once
#include "engine/cli/command_table.h"
#include "engine/sessions/store/recover.h"

namespace zelk::cli {

// `zelk session recover ID`: copies what can be read of a damaged session into a new one.
Result<int> run_session_recover(const Invocation& invocation);

std::string resume_hint(std::string_view id);  // "resume: zelk --resume ID"

std::string recovery_text(std::string_view source, const sessions::RecoveredSession& recovered);
std::string recovery_json(std::string_view source, const sessions::RecoveredSession& recovered);

}  // namespace zelk::cli
