#pragma once
#include <string>
#include <vector>

#include "engine/cli/sessions/table.h"
#include "engine/sessions/list/live.h"

namespace zelk::cli {

// `zelk sessions --live`. `all`: of every workspace.
std::string live_list_json(const std::vector<sessions::LiveSession>& sessions);
std::string live_list_text(const std::vector<sessions::LiveSession>& sessions, bool all,
                           const ListingTerminal& terminal);

}  // namespace zelk::cli
