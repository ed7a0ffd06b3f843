#pragma once
#include <string>
#include <string_view>

namespace zelk {

// The text with Unicode's tag letters (U+E0000 to U+E007F) written out, as \u{e0041}: people don't see them,
// models read them. Those that make a flag stay.
std::string show_tag_letters(std::string text);

// A file's name or path within a message: it stays on its line and says what people see.
std::string name_in_message(std::string_view name);

}  // namespace zelk
