#pragma once
#include "engine/cli/ask/arguments.h"
#include "engine/cli/ask/result.h"
#include "engine/cli/interrupt.h"
#include "engine/config/launch_options.h"

namespace zelk::cli {

// Carries out one request, from the settings to the end of its turn. What people are to know meanwhile is on
// standard error by then; the result is for programs and for the exit status. An error ended the run before
// the turn, or took its output away, and has not been told.
Result<AskResult> carry_out(const AskOptions& options, const config::LaunchFlags& flags,
                            const InterruptGuard& guard);

// The sentence for an error of a run.
std::string ask_error_text(const Error& error);

}  // namespace zelk::cli
