#pragma once
#include <string>
#include <vector>

#include "engine/config/settings.h"
#include "engine/tui/render/notice_rows.h"

namespace zelk::tui {

// What stands above the first prompt: the program's name, unless a conversation is gone on with, that the
// terminal is recorded, and what of the settings wasn't used.
std::vector<Notice> start_notices(const config::LoadedSettings& settings, const std::string& workspace,
                                  bool resumes);

std::string window_title(const std::string& workspace);  // "zelk v0.0.20 | src"

}  // namespace zelk::tui
