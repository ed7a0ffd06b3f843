#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"

// The keys that users may bind to commands, as they are written in the settings: "ctrl+1", "alt+m", "f5".
namespace zelk::config {

struct KeyChord {
    bool named{};         // key is an index into key_names
    unsigned char key{};  // else a character, letters in lower case
    bool ctrl{}, alt{}, shift{}, super{};
    bool operator==(const KeyChord&) const = default;
};
inline constexpr std::string_view key_names[]{
    "enter", "tab",     "backspace", "space",  "left", "right", "up", "down", "home",
    "end",   "page_up", "page_down", "delete", "f1",   "f2",    "f3", "f4",   "f5",
    "f6",    "f7",      "f8",        "f9",     "f10",  "f11",   "f12"};

Result<KeyChord> parse_chord(std::string_view text);     // Malformed; also those that zelk keeps for itself
Result<KeyChord> parse_shortcut(std::string_view text);  // Malformed, Reserved
std::string chord_text(const KeyChord& chord);           // "ctrl+shift+page_down"

struct ReservedChord {
    KeyChord chord;
    std::string_view use;  // "exits zelk"
};
std::span<const ReservedChord> reserved_chords();  // they can't be bound

// What the terminal does with a chord that can't be bound ("exits zelk"); empty for all others.
std::string_view reserved_chord_use(const KeyChord& chord);
// "ctrl+c is reserved for zelk: interrupts a running turn and exits"; empty when it isn't.
std::string reserved_chord_text(const KeyChord& chord);

// What is wrong with what a chord is bound to, a command line or the object of a model with its effort: the
// object's member, or an empty text for all of it. Whether there is such a command only the terminal knows.
std::optional<std::string> shortcut_action_problem(const json::Value& action);

// Whether two keys of the `shortcuts` object stand for the same chord, or are the same text.
bool same_shortcut(std::string_view a, std::string_view b);

}  // namespace zelk::config
