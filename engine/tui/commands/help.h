#pragma once
#include <string_view>

namespace zelk::tui {

struct Face;

void run_help(Face& face, std::string_view);  // a menu of all commands, by their sections

}  // namespace zelk::tui
