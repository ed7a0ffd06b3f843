#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/text/flags.h"

// Every command word of `zelk`, with its texts and what runs it. The list of `zelk help` is in help.cpp.
namespace zelk::config {
struct LaunchFlags;
}

namespace zelk::cli {

struct CommandSpec;

// What a command gets to run.
struct Invocation {
    const CommandSpec& command;
    std::vector<std::string> words;    // after the command word
    const config::LaunchFlags& flags;  // before it, as far as the command takes them
    bool host_managed = false;         // the program that started us manages the credentials
};

// The exit status. A failure that the command has not told the user itself is returned as the error: the
// dispatcher writes its line. OutputReaderGone and TerminalHungUp end quietly.
using CommandFunction = Result<int> (*)(const Invocation&);

struct SubcommandSpec {
    enum class Key : uint8_t { none, any, preference };

    std::string_view form, description;  // "add NAME URL"
    std::span<const FlagSpec> flags;     // for the shell completion, as all below
    Key key = Key::none;                 // its first argument names a setting
};

struct CommandSpec {
    std::string_view name;
    std::string_view aliases;  // separated by blanks
    std::string_view usage;    // after "usage: zelk "
    std::string_view summary;
    CommandFunction run = nullptr;  // none: it only has a help
    std::span<const FlagSpec> flags;
    std::span<const SubcommandSpec> subcommands;
    std::span<const std::string_view> notes;
    std::string_view title;  // in its own help, where that isn't its name
    bool hidden = false;     // not in the list of commands
};

std::span<const CommandSpec> commands();

// By name or alias; blanks and tabs at the end of the word don't count. `mod` only
// while mods are switched on.
const CommandSpec* find_command(std::string_view word);

// The command word that was probably meant, or nothing.
std::string_view suggest_command(std::string_view word);

}  // namespace zelk::cli
