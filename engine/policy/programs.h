#pragma once
#include <cstdint>
#include <string_view>

#include "base/text/interface_language.h"
#include "engine/policy/command_line.h"

namespace zelk::policy {

// What is known of a program, or of a word of the shell's own, by its name: one row for each.
struct Program {
    enum Is : uint16_t {
        starts = 1,        // the command among its arguments
        before = 2,        // a word of the shell's with a command behind it
        silent = 4,        // on a card it says nothing of what a line does
        wraps = 8,         // on a card the program behind it stands alone
        filters = 16,      // says nothing there behind a pipe
        plain = 32,        // its first argument says nothing there
        shell = 64,        // takes a script from its input, or behind an option with "c"
        interprets = 128,  // its first argument is a script's file
        removes = 256,
        looks = 512,  // leaves all as it was: mostly, so that nobody is allowed anything by it
        later = 1024  // words of its own stand before the command that it starts
    };
    // What a warning leaves out to see the command behind it.
    enum class Stripped : uint8_t {
        no,
        alone,
        before_assignment,
        with_duration,
        with_options,
        with_adjustment
    };
    // One that only reads: where it lies, and its options that do no more. Lists of letters, but for `words`.
    struct Reads {
        std::string_view path;
        std::string_view letters, in_auto;  // in every mode; in auto mode as well
        std::string_view counts;            // those with a number behind them
        std::string_view words;
        bool contents{};       // it shows what files hold, not only their names
        bool takes_pattern{};  // before the files
        char deep{};           // the letter with which it reads whole folders
    };
    // What auto mode runs unasked of it, and the options that change nothing about what that is.
    struct Routine {
        enum class How : uint8_t { no, version, lookup, package, build, session } how{};
        std::string_view verbs, options;
        std::string_view manifests;  // files by whose text others choose what it runs
        bool runs_files{};           // `run` also takes a file's name
    };

    std::string_view name;
    uint16_t is{};
    std::string_view valued{};           // options that have the next word as their value
    std::string_view valued_on_cards{};  // the same as cards know them
    Stripped stripped{};
    RiskClass refused = RiskClass::unknown_command;  // why no plan runs it
    Phrase better;                                   // a hint at the tool that does the same
    Reads reads{};
    Routine runs{};
    std::string_view starts_behind{};  // words with a command behind them
    std::string_view tells{};          // verbs with words for people behind them
};

// By the plain name, as in "rm"; of one that isn't known an empty row.
const Program& find_program(std::string_view name);

// Whether the word is in a list of the rows. What ends with "=" or "*" there stands for all that begin so.
bool is_listed(std::string_view list, std::string_view word);

}  // namespace zelk::policy
