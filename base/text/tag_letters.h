#pragma once
#include <string>

namespace zelk {

// The text with Unicode's tag letters (U+E0000 to U+E007F) written out, as \u{e0041}: people don't see them,
// models read them. Those that make a flag stay.
std::string show_tag_letters(std::string text);

}  // namespace zelk
