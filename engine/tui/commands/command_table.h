#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace zelk::tui {

struct Face;
struct PaletteWord;

// What a person can ask of the program itself, with a word that starts with a slash.
struct CommandEntry {
    std::string_view name, alias, usage, description;
    std::string_view section;  // of the help
    void (*run)(Face& face, std::string_view argument) = nullptr;
    enum class Argument : uint8_t { none, may, must } argument{};  // what follows its name belongs to it
    std::string_view arguments{};                                  // fixed words that can follow
    std::vector<PaletteWord> (*words)(Face& face) = nullptr;       // or those of this moment
    bool written_out{};                           // they change rights: enter chooses none of them
    bool (*offered)(const Face& face) = nullptr;  // none: always
};
inline bool is_offered(const CommandEntry& entry, const Face& face) {
    return !entry.offered || entry.offered(face);
}

inline constexpr std::string_view command_sections[]{"General",    "Session",    "Account",   "Model",
                                                     "Appearance", "Security",   "Workspace", "Media",
                                                     "Agents",     "Extensions", "Product"};

// In the order in which menus list them.
std::span<const CommandEntry> commands();

// The command with exactly that name or alias; null when there is none.
const CommandEntry* find_command(std::string_view name);

// What is missing of the first command whose name, or other name, starts with the word; empty when it is
// whole.
std::string_view rest_of_command(std::string_view word);

// A line as a command. One that takes no argument must stand alone: "/help me" is none.
struct CommandLine {
    const CommandEntry* command{};
    std::string_view argument;  // without blanks around it
};
std::optional<CommandLine> parse_command(std::string_view line);
void run_command(Face& face, const CommandLine& line);  // or tells where it can run

// Whether a line that is no command was meant as one: "/hlep" and "/new some words" are, "/etc/hosts is
// missing" is a prompt.
bool is_failed_command(std::string_view line);

std::string_view failed_command_text(std::string_view line);

}  // namespace zelk::tui
