#pragma once
#include <string_view>
#include <vector>

#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {

struct Face;

// /allowlist: shows and changes what the settings allow unasked, for this workspace or everywhere.
void run_allowlist(Face& face, std::string_view argument);
std::vector<PaletteWord> allowlist_words();  // what can follow it

}  // namespace zelk::tui
