#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/themes/colours.h"
#include "engine/config/themes/theme_file.h"

// Where themes come from: the user's own folder first, then a mod, then what the program ships.
namespace zelk::config::themes {

struct Problem {
    enum class Kind : uint8_t {
        not_json,
        not_a_theme,
        too_large,
        not_a_file,
        unreadable,
        dangling_link,
        in_two_mods,
        reserved_name,
        bad_name,
        missing_file
    } kind{};
    std::string detail{};       // the first error of what isn't a theme
    std::string name{}, mod{};  // the file's; no mod: the user's own
    bool operator==(const Problem&) const = default;
};
std::string_view problem_word(Problem::Kind kind);      // "not_json", for programs
std::string_view problem_sentence(Problem::Kind kind);  // "is not valid JSON"
// "~/.zelk/themes/nord.json is not a theme zelk can read (colors must be an object of slots)"
std::string problem_text(const Problem& problem);

struct ReadFile {
    std::optional<Colours> colours;
    Findings findings;
    std::optional<Problem::Kind> problem;  // missing_file where there is none
};
// Links are followed only in the folders of mods.
ReadFile read_theme_file(const std::string& folder, std::string_view file, bool follow_links);

struct NamedTheme {
    enum class Outcome : uint8_t { found, other_mode, missing, problem } outcome = Outcome::missing;
    std::optional<Colours> colours;
    Problem problem;
    Findings findings;  // of the file that it is, or would be

    enum class Source : uint8_t { none, file, mod, shipped, two_mods } source{};
    std::string folder, mod;  // of file and mod
    std::string file;         // as people know it: "~/.zelk/themes/nord.json"
};
// The theme of that name for a light or a dark terminal. One that has its own background serves both.
NamedTheme find_theme(std::string_view name, bool light);
// The names of its files in the folder that it comes from: its own, then those of its light and dark siblings
// that are there.
std::vector<std::string> names_of(std::string_view name, const NamedTheme& theme);

std::string shown_file(const std::string& folder, std::string_view name);  // below the state folder's label

// What a person can choose.
struct Listed {
    std::string name;
    enum class Origin : uint8_t { keyword, shipped, file, mod } origin{};
    std::string mod{};
    std::string about{};          // "your file, light"
    std::optional<bool> light{};  // of files
    std::optional<Problem> problem{};
    size_t ignored{};  // keys of the file that mean nothing
    bool operator==(const Listed&) const = default;
};
struct Catalogue {
    struct Clash {
        std::string name;
        std::vector<std::string> mods;  // of which none is taken
    };
    std::vector<Clash> clashes;
    std::vector<Listed> themes;  // those that don't load come last
    bool capped{};               // a folder holds more than 500
    struct Seen;                 // files that were read, and what they were
    std::shared_ptr<const Seen> seen;
};
// Reads only what has changed since `before`.
Catalogue list_themes(const Catalogue& before = {});
std::string choices(const Catalogue& catalogue);  // "off, zelk, light, dark, didiv, …, or beige"

// Whether the terminal is a light one, as COLORFGBG says: "15;0" is light text on black.
std::optional<bool> light_by_environment();

// Why a setting's theme doesn't show, and what helps.
std::string unusable_text(std::string_view value, bool from_environment, const NamedTheme& theme);

}  // namespace zelk::config::themes
