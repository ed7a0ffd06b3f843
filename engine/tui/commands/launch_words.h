#pragma once
#include <vector>

namespace zelk::tui {

struct Face;
struct PaletteWord;

// The profiles that /launch can start another agent in, and what each of them means; that of this one first.
std::vector<PaletteWord> launch_words(Face& face);

}  // namespace zelk::tui
