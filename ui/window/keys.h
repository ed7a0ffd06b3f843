#pragma once
#include <span>
#include <string_view>
#include <vector>

#include "ui/action.h"

namespace zelk::ui {

// The event that "ctrl-shift-p" names, with the text that the key would type. Modifiers come in any order:
// "ctrl", "alt", "shift" and "cmd".
KeyEvent key_named(std::string_view name);

// The actions that a key asks for, in the order in which they have their turn. `contexts` are those declared
// around the focus, the outermost first.
std::vector<std::string_view> actions_for(const KeyEvent& key, std::span<const std::string_view> contexts,
                                          std::span<const Binding> bindings);

}  // namespace zelk::ui
