#pragma once
#include <string_view>
#include <vector>

namespace zelk::tui {

struct Face;
struct PaletteWord;

// /mods, which does what `zelk mod` does.
void run_mods(Face& face, std::string_view words);
std::vector<PaletteWord> mods_words(Face& face);

}  // namespace zelk::tui
