#pragma once
#include <string_view>
#include <vector>

#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {

struct Face;

// /theme NAME: other colours, from now on and in later sessions. Without a name it says which there are.
void run_theme(Face& face, std::string_view name);
std::vector<PaletteWord> theme_words(Face& face);

// /statusline SEGMENT: shows it below the composer, or no longer. Without one there is a menu of them.
void run_statusline(Face& face, std::string_view segment);

}  // namespace zelk::tui
