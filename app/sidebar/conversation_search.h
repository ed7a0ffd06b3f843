#pragma once
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"

namespace zelk::app {

// Which of these sessions say it, in what the person wrote or the agent answered; letters of either case.
// Reads their logs: not for the UI thread.
std::set<std::string> search_conversations(const std::vector<std::string>& sessions, std::string_view words,
                                           const Cancel& stop);

}  // namespace zelk::app
