#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/crew/teammates.h"

// "@name" in what is typed to the crew.
namespace zelk::app {

// What stands after the last "@" while it is being typed; none: nobody is being named.
std::optional<std::string_view> mention_query(std::string_view text);
std::vector<std::string> mention_candidates(std::string_view query,
                                            const std::vector<background::CrewTeammate>& teammates);
std::string with_mention(std::string_view text, std::string_view name);  // in place of what was begun

}  // namespace zelk::app
