#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/shortcuts.h"
#include "engine/conversation/choices.h"
#include "engine/tui/input/key.h"

namespace zelk::tui {

std::optional<config::KeyChord> chord_of(const Key& key);  // none: it can't be bound

// What a person bound to a key in the settings: a command line, or a model with its effort and speed.
struct Shortcut {
    config::KeyChord chord;
    std::string command;
    std::optional<ModelChoice> preset;
};
// The setting as it is stored. What can't be used is left out and traced.
std::vector<Shortcut> read_shortcuts(std::string_view json);
// The first one whose command may not run this way, or isn't there; null: there is none.
const Shortcut* refused_shortcut(const std::vector<Shortcut>& shortcuts);

const Shortcut* find_shortcut(const std::vector<Shortcut>& shortcuts, const Key& key);

// How a shortcut carries a command out.
enum class ShortcutUse {
    run,   // at once
    type,  // into the composer: what it does should be seen first
    none
};
ShortcutUse shortcut_use(std::string_view command_line);

}  // namespace zelk::tui
