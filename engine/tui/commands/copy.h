#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {

struct Face;

// /copy: the last answer, or a part of it or of those before.
void run_copy(Face& face, std::string_view target);
std::vector<PaletteWord> copy_words(Face& face);

// To the clipboard; then whether that went well, as far as one can know.
void copy_text(Face& face, std::string text, std::function<void(bool copied)> told = {});

}  // namespace zelk::tui
