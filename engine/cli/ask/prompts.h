#pragma once
#include <string>
#include <vector>

#include "engine/agent/host.h"
#include "engine/cli/ask/output.h"

// What a run asks the person at the terminal. Questions go to standard error and answers come from standard
// input, a line each. What a model or a server wrote shows with its control characters escaped.
namespace zelk::cli {

// Whether the action may run: only "y" is a yes. Cancelled, TerminalHungUp.
Result<bool> ask_approval(AskOutput& output, const policy::ApprovalRequest& request, const Cancel& cancel);

// An answer for each question, by its number or in own words. No answers when the input ends before the last.
Result<Texts> ask_questions(AskOutput& output, const std::vector<tools::UserQuestion>& questions,
                            const Cancel& cancel);

}  // namespace zelk::cli
