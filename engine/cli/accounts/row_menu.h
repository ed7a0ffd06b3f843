#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::cli {

// Which of the rows, by its place: with the arrows and enter, or by its number. `searches`: what is typed
// narrows them, in place of the numbers. NothingChosen, NotATerminal, TerminalHungUp, Cancelled.
Result<size_t> choose_row(std::string_view question, std::vector<std::string> labels, size_t highlighted,
                          const Cancel& cancel, bool searches = false);

}  // namespace zelk::cli
