#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

// /settings: all that people change while they work, changed by the arrows, at once and for good.
void run_settings(Face& face, std::string_view argument);

}  // namespace zelk::tui
