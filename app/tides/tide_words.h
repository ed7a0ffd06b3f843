#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "background/tides/tides.h"

// Tides in words, in the person's language.
namespace zelk::app {

std::string schedule_description(std::string_view schedule);  // "Every 2 hours"
// "Running now", "Next run in 5m"; empty: there is nothing to say.
std::string tide_status_text(const background::Tide& tide, int64_t now_ms);
std::string tide_last_run_text(const background::Tide& tide, int64_t now_ms);  // empty: none has ended
std::string tide_access_label(std::string_view access);

}  // namespace zelk::app
