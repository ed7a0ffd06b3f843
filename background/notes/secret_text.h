#pragma once
#include <string_view>

namespace zelk::background {

// Whether the text seems to hold a password, a key or a token: then it becomes no title and no note.
bool looks_like_secret(std::string_view text);

}  // namespace zelk::background
