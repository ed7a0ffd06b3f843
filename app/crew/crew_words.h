#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "background/crew/conversation.h"
#include "background/crew/relay.h"
#include "background/crew/teammates.h"

// What the crew's pages say, in the person's language.
namespace zelk::app {

std::string mate_doing_text(const background::CrewRelay& relay);  // who has the baton; empty: nobody
// "Reading docs/intro.md". Paths in the folder are shown from there on.
std::string tool_step_text(std::string_view tool, std::string_view target, std::string_view folder);
std::string crew_duration(uint64_t ms);     // "42s", "3m 07s"
std::string compact_count(uint64_t count);  // "1.2k"
std::string sender_name(const background::CrewMessage& message,
                        const std::vector<background::CrewTeammate>& teammates);

}  // namespace zelk::app
