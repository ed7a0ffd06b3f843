#pragma once
#include <span>
#include <string>
#include <string_view>

#include "engine/config/shortcuts.h"
#include "engine/tui/input/key.h"

namespace zelk::tui {

struct Face;

// The program's own keys, beside those that the composer has and those that people bind.
struct KeyEntry {
    config::KeyChord chord;
    void (*run)(Face& face);
    std::string_view use{};  // "repaints the screen"; of a reserved chord config/shortcuts.h says it
    bool everywhere{};       // over any menu, too
};
std::span<const KeyEntry> keys();
const KeyEntry* find_key(const Key& key);  // null: it is none of them

// What ctrl+c stops before it comes to the turn: an errand of the person's. False: there is none.
bool stop_errand(Face& face);
// What a command does right now, beside everything else; mostly empty.
std::string errand_news(Face& face);

}  // namespace zelk::tui
