#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// The colours of the terminal face by purpose, as the program ships them and as theme files give them.
namespace zelk::config::themes {

struct Paint {
    enum class Kind : uint8_t { none, palette, exact } kind{};  // palette: one of 256, its number in r
    uint8_t r{}, g{}, b{};
    bool operator==(const Paint&) const = default;
};
struct Look {
    Paint text, background;
    bool bold{}, italic{}, inverse{};
    bool operator==(const Look&) const = default;
};

// What a theme file can colour: a member of its "colors" or, for code, of its "syntax".
struct Slot {
    std::string_view key;
    std::string_view about;
    bool code{};
    bool single{};  // takes one colour and nothing else
};
inline constexpr size_t kTextSlots = 38, kCodeSlots = 10, kSlots = kTextSlots + kCodeSlots;
// In the order in which files and the schema list them: those for text, then those for code.
std::span<const Slot, kSlots> all_slots();
std::optional<size_t> find_slot(std::string_view key, bool code);
// One member of "colors" is no slot: the terminal's text colour.
inline constexpr Slot kForeground{
    .key = "foreground",
    .about =
        "The terminal's default text color while the theme shows: reply text and all else zelk writes with "
        "no color of its own. One hex color.",
    .single = true};

struct Colours {
    std::string name;
    bool light{};
    bool shows_code = true;        // in colours
    Paint foreground, background;  // the terminal's own while the theme shows; none: they stay
    std::array<Look, kSlots> looks{};
    Look called;  // the names of functions where code calls them
    bool operator==(const Colours&) const = default;
};

// The program's own theme, which gives what a file leaves out; the terminal's own colours.
const Colours& own_colours(bool light);
Colours terminal_colours(bool light);

// The others that are built in.
struct Shipped {
    std::string_view name, about;
};
std::span<const Shipped> shipped_themes();
std::optional<Colours> shipped_colours(std::string_view name, bool light);

// The setting's own words, in any case: "off", "zelk", "light", "dark". In small letters; else empty.
std::string_view reserved_word(std::string_view name);
// "nord-dark" is "nord-light" to those who want light. Empty when its name says nothing of that, or is right.
std::string other_mode(std::string_view name, bool light);

}  // namespace zelk::config::themes
