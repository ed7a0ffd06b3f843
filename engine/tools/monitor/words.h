#pragma once
#include <string>
#include <string_view>

#include "engine/tools/shell/result_json.h"

namespace zelk::tools::monitor {

// What an agent reads of a monitor, in one line of JSON: what a command prints can't look like anything else.
std::string event_text(std::string_view label, std::string_view id, std::string_view log,
                       std::string_view message);

// "it exited with code 3"
std::string how_it_ended(const shell::CommandOutcome& outcome);
// "monitor ended: WHY", with what there is to say below.
std::string ending(std::string_view why, std::string_view more);
std::string not_started(const shell::CommandOutcome& outcome, std::string_view output);

}  // namespace zelk::tools::monitor
