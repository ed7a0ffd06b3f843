#pragma once
#include <string>
#include <string_view>

#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// Changes a text that nobody may read, as the key does; `no` for a key that has no place in it.
enum class Typed { no, yes, too_long /* and not changed */ };
Typed edit_secret(const Key& key, std::string& typed);

// "  ┃ ••••••", or what could stand there.
Line secret_row(std::string_view typed, std::string_view placeholder, int columns, const Theme& theme);

}  // namespace zelk::tui
